import { useSelector } from 'react-redux';
import { selMessagesCount, selMessagesGlobalSeverity } from '#reducers/messages';
import { Icon } from '#resources/components/icon.tsx';

/** How many messages are listed, in the colour of the gravest. */
export function MessagesBadge() {
  const count = useSelector(selMessagesCount);
  const severity = useSelector(selMessagesGlobalSeverity);
  return (
    <span className={`badge messages-badge severity-${severity}`} title="Správy">
      <Icon name="feedback" />
      <span className="count">{count}</span>
    </span>
  );
}
