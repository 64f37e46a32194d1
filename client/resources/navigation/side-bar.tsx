import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { createCbNavigateTo } from '#libs/callback-repo';
import { dispatch, globalState } from '#libs/store';
import { blurActiveElement } from '#libs/view-models';
import { showSidebar } from '#reducers/app';
import { QuickSettings } from '#resources/navigation/components/quick-settings.tsx';
import { SideMenu } from '#resources/navigation/components/side-menu.tsx';
import { UserWidget } from '#resources/navigation/components/user-widget.tsx';
import { rememberFocus } from '#services/dialogs';
import { menuRoutes } from '#services/router';

/** At once, and the focus is back where it was: what is chosen works on the page as the user left it. */
const close = (): void => flushSync(() => void dispatch(showSidebar(false)));

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

/** Arrows lead through the pages and round the ends. */
function onKeyDown(event: KeyboardEvent): void {
  const step = steps[event.key];
  if (!step || (event.target as Element).closest('.quick-settings') || event.altKey || event.ctrlKey || event.shiftKey || event.metaKey)
    return;
  event.preventDefault();
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>('.side-menu button')];
  const at = entries.indexOf(document.activeElement as HTMLElement);
  entries.at(at < 0 && step < 0 ? -1 : (at + step) % entries.length)?.focus();
}

/** The main menu. The page below it rests while it is open. */
export function SideBar() {
  const dialog = useRef<HTMLDialogElement>(null);
  const [navigation] = useState(() => menuRoutes(globalState()));
  useLayoutEffect(() => {
    const { current } = dialog;
    const returnFocus = rememberFocus();
    blurActiveElement(); // else the browser gives the focus back, without the caret
    current?.showModal();
    current?.querySelector<HTMLElement>('[aria-current]')?.focus();
    return () => {
      current?.close();
      blurActiveElement();
      returnFocus();
    };
  }, []);

  const navigateTo = (route: string) => {
    close();
    createCbNavigateTo(route)();
  };
  const onClick = ({ target, currentTarget }: MouseEvent) => {
    if (target === currentTarget) close(); // beside the menu
  };
  return (
    <dialog ref={dialog} className="side-bar" aria-label="Hlavné menu" onClick={onClick} onKeyDown={onKeyDown} onCancel={close}>
      <div className="content">
        <UserWidget close={close} />
        <SideMenu navigation={navigation} navigateTo={navigateTo} />
        <QuickSettings />
      </div>
    </dialog>
  );
}
