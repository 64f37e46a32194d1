import { useSelector } from 'react-redux';
import { selMessagesCount, selMessagesGlobalSeverity } from '#reducers/messages';

/** How many messages are listed, in the colour of the gravest. */
export function MessagesBadge() {
  const count = useSelector(selMessagesCount);
  const severity = useSelector(selMessagesGlobalSeverity);
  return (
    <span className={`badge messages-badge severity-${severity}`} title="Správy">
      <span className="icon" aria-hidden="true">
        feedback
      </span>
      <span className="count">{count}</span>
    </span>
  );
}
