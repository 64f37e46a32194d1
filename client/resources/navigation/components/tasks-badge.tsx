import { useSelector } from 'react-redux';
import { dispatch } from '#libs/store';
import { taskCountSelector, taskGlobalStatus, toggleTaskPane } from '#reducers/tasks';
import { Icon } from '#resources/components/icon.tsx';

/** How many jobs the server has, in the colour of the gravest. It opens their list. */
export function TasksBadge() {
  const count = useSelector(taskCountSelector);
  const status = useSelector(taskGlobalStatus);
  return (
    <button type="button" className="badge tasks-badge" title="Spracovanie" onClick={() => dispatch(toggleTaskPane())}>
      <Icon name="donut_large" />
      <span className={`count ${status}`}>{count}</span>
    </button>
  );
}
