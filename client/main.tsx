import '@mantine/core/styles/default-css-variables.layer.css';
import '@mantine/core/styles/baseline.layer.css';
import '@mantine/core/styles/UnstyledButton.layer.css';
import '@mantine/core/styles/Button.layer.css';
import 'shared/look.css';
import './styles/style.css';
import { MantineProvider } from '@mantine/core';
import { createRoot } from 'react-dom/client';
import { Provider } from 'react-redux';
import { logToHost } from '#libs/page-log';
import { createPageStore } from '#libs/page-store';
import { Home } from '#pages/home.tsx';
import { Login } from '#pages/login.tsx';
import { redCuUpdate } from '#reducers/current-user';
import { installQuit } from '#sagas/current-user-sagas';
import rootSaga from '#sagas/index';
import { logout } from '#services/authentication';
import { start } from './start.ts';

declare global {
  interface Window {
    /** Of the page's document: says that the application can't be shown, and offers to load it again. */
    loadError: (failure?: unknown) => void;
  }
}

logToHost();
try {
  const shown = await start();
  if (shown.root === 'logout') {
    await logout();
  } else {
    const { store, run } = createPageStore();
    if (shown.root === 'app') store.dispatch(redCuUpdate({ currentUser: shown.currentUser }));
    createRoot(document.getElementById('root') as HTMLElement).render(
      <Provider store={store}>
        <MantineProvider withCssVariables={false} withGlobalClasses={false} forceColorScheme="light">
          {shown.root === 'app' ? <Home /> : <Login />}
        </MantineProvider>
      </Provider>,
    );
    if (shown.root === 'app') {
      run(rootSaga);
      installQuit();
    }
  }
} catch (error) {
  console.error('the application did not start', error);
  window.loadError(error);
}
