import { Messages } from '#resources/navigation/components/messages.tsx';

/** The column beside the page. */
export const RightPanel = () => (
  <aside className="right-panel-wrapper">
    <Messages />
  </aside>
);
