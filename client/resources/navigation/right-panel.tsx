import { Messages } from '#resources/navigation/components/messages.tsx';
import { Tasks } from '#resources/navigation/components/tasks.tsx';

/** The column beside the page. */
export const RightPanel = () => (
  <aside className="right-panel-wrapper">
    <Messages />
    <Tasks />
  </aside>
);
