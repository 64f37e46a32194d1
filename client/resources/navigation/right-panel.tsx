import { Messages } from '#resources/navigation/components/messages.tsx';
import { Summary } from '#resources/navigation/components/summary.tsx';
import { Tasks } from '#resources/navigation/components/tasks.tsx';

/** The column beside the page. */
export const RightPanel = () => (
  <aside className="right-panel-wrapper">
    <Summary />
    <Messages />
    <Tasks />
  </aside>
);
