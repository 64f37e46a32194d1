import { useSelector } from 'react-redux';
import { dispatch } from '#libs/store';
import { taskCountSelector, taskGlobalStatus, toggleTaskPane } from '#reducers/tasks';

/** How many jobs the server has, in the colour of the gravest. It opens their list. */
export function TasksBadge() {
  const count = useSelector(taskCountSelector);
  const status = useSelector(taskGlobalStatus);
  return (
    <button type="button" className="badge" title="Spracovanie" onClick={() => dispatch(toggleTaskPane())}>
      <span className="icon" aria-hidden="true">
        donut_large
      </span>
      <span className={`count ${status}`}>{count}</span>
    </button>
  );
}
