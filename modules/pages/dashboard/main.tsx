import '@mantine/core/styles/default-css-variables.layer.css';
import '@mantine/core/styles/baseline.layer.css';
import '@mantine/core/styles/UnstyledButton.layer.css';
import '@mantine/core/styles/Button.layer.css';
import '@mantine/core/styles/Input.layer.css';
import 'shared/look.css';
import './dashboard.css';
import { startDashboard } from './start.tsx';

await startDashboard(document.getElementById('root') as HTMLElement);
// Nobody works on anything yet, and a ticket for the support needn't wait to hear that.
globalThis.host?.on('e2ui', ({ type }: { readonly type: string }) => {
  if (type === 'give-log-for-ticket') globalThis.host?.send('ui-log-for-ticket', {});
});
