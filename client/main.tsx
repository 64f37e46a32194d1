import '@mantine/core/styles/default-css-variables.layer.css';
import '@mantine/core/styles/baseline.layer.css';
import '@mantine/core/styles/UnstyledButton.layer.css';
import '@mantine/core/styles/Button.layer.css';
import '@mantine/core/styles/Input.layer.css';
import 'shared/look.css';
import './styles/style.css';
import { MantineProvider } from '@mantine/core';
import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { logToHost } from '#libs/page-log';
import { logout } from '#services/authentication';
import { getAccessToken } from '#services/stored-login';
import { start } from './start.ts';

declare global {
  interface Window {
    /** Of the page's document: says that the application can't be shown, and offers to load it again. */
    loadError: (failure?: unknown) => void;
  }
}

function render(page: ReactNode): void {
  createRoot(document.getElementById('root') as HTMLElement).render(
    <MantineProvider withCssVariables={false} withGlobalClasses={false} forceColorScheme="light">
      {page}
    </MantineProvider>,
  );
}

/** Not awaited where the file is loaded: the application uses what came with it, and would wait for the end of this. */
async function showPage(): Promise<void> {
  try {
    const starting = start();
    if (getAccessToken()) void import('./application.tsx'); // it comes while the server answers
    const shown = await starting;
    if (shown.root === 'logout') await logout();
    else if (shown.root === 'app') {
      const { showApplication } = await import('./application.tsx');
      await showApplication(render, shown.currentUser);
    } else {
      const { Login } = await import('#pages/login.tsx');
      render(<Login />);
    }
  } catch (error) {
    console.error('the application did not start', error);
    window.loadError(error);
  }
}

logToHost();
void showPage();
