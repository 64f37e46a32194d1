import '@mantine/core/styles/default-css-variables.layer.css';
import '@mantine/core/styles/Button.layer.css';
import '@mantine/core/styles/Input.layer.css';
import 'shared/look.css';
import '../../styles/style.css';
import './still.css';
import { MantineProvider } from '@mantine/core';
import { type ReactNode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { Provider } from 'react-redux';
import type { HelloUser } from 'shared/md';
import { afterEach, vi } from 'vitest';
import { createPageStore } from '../../libs/page-store.ts';
import { keepTyping } from '../../libs/type-ahead.ts';
import { redCuUpdate } from '../../reducers/current-user.ts';
import { actionDropdown } from '../../resources/components/action-dropdown.ts';
import { contextMenu } from '../../resources/components/context-menu.ts';
import { WithDialogs } from '../../resources/components/dialogs.tsx';
import { abortAllDialogs } from '../../services/dialogs.ts';
import { user } from '../store.ts';

let end: (() => void) | undefined;

/** Stands behind the view and tells when it is drawn and listens. */
function Ready({ tell }: { readonly tell: () => void }) {
  useEffect(tell, [tell]);
  return null;
}

/** Shows a view to a logged-in doctor, with dialogs over it. Answers the store, what was put into it since, and `run` for workflows. */
export async function show(view: ReactNode, members?: Partial<HelloUser>) {
  end?.();
  const element = document.body.appendChild(document.createElement('div'));
  const { store, run } = createPageStore();
  store.dispatch(redCuUpdate({ currentUser: user(members) }));
  const dispatched = vi.spyOn(store, 'dispatch');
  const root = createRoot(element);
  const render = (shown: ReactNode, tell = () => {}) =>
    root.render(
      <Provider store={store}>
        <MantineProvider withCssVariables={false} withGlobalClasses={false} forceColorScheme="light">
          <WithDialogs>{shown}</WithDialogs>
          <Ready tell={tell} />
        </MantineProvider>
      </Provider>,
    );
  end = () => {
    root.unmount();
    element.remove();
    end = undefined;
  };
  await new Promise<void>((ready) => render(view, ready));
  return { store, run, render, dispatched: () => dispatched.mock.calls.map(([action]) => action) };
}

afterEach(() => {
  // Without workflows nothing has come of what was to be opened.
  if (end) keepTyping(Promise.resolve(undefined))();
  abortAllDialogs();
  actionDropdown.dropdown.close();
  contextMenu.dropdown.close();
  end?.();
  localStorage.clear();
});
