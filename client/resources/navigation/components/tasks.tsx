import { type MouseEvent, useEffect, useRef } from 'react';
import { useSelector } from 'react-redux';
import { taskStatusStates } from 'shared/cs/practice';
import { FocusGroup } from '#libs/focus-group';
import { dispatch } from '#libs/store';
import { type Job, selTaskStatuses, selTasksExpanded, taskGlobalStatus, taskItemsSelector, toggleTaskPane } from '#reducers/tasks';

const HINT = 'Zobrazuje zoznam prebiehajúcich alebo s chybou skončených činností servera\nclick: zobraziť/skryť detaily procesov';
const COLOURS = `Globálny stav procesov
zelená: správy a sumár sú kompletné
žltá: čakajte, nie všetko je vyhodnotené
červená: chyba, správy a sumár nemusia byť kompletné`;

const words: Readonly<Record<Job['status'], string>> = { yellow: 'prebieha', red: 'chyba' };

/** What the server does at the moment, what it could not do, and how the services in the background are. */
export function Tasks() {
  const isExpanded = useSelector(selTasksExpanded);
  const jobs = useSelector(taskItemsSelector);
  const statuses = Object.entries(useSelector(selTaskStatuses)).filter(([, { state }]) => state !== taskStatusStates.invisible);
  const globalStatus = useSelector(taskGlobalStatus);
  const list = useRef<HTMLUListElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other jobs are other rows
  useEffect(() => {
    if (!list.current) return undefined;
    return new FocusGroup([...list.current.children] as HTMLElement[], { wrap: true, stringSearch: true }).activate();
  }, [jobs, isExpanded]);

  const toggle = ({ target }: MouseEvent) => {
    if (!(target as Element).closest('.service')) dispatch(toggleTaskPane());
  };
  return (
    <section className="tasks" aria-label="Procesy">
      <button type="button" title={HINT} aria-expanded={isExpanded} onClick={toggle}>
        {statuses.map(([name, { icon, state, title, info }]) => (
          <span key={name} className={`icon service state-${state}`} title={[title, info].filter(Boolean).join('\n')}>
            {icon}
          </span>
        ))}
        <span className="label">Procesy</span>
        <span className={`square ${globalStatus}`} title={COLOURS} />
      </button>
      {isExpanded && (
        <ul ref={list}>
          {jobs.map(({ id, text, from, status }) => (
            // biome-ignore lint/a11y/noNoninteractiveTabindex: arrows lead through the rows
            <li key={id} tabIndex={0} data-focus-group-text={text}>
              <span className={`square ${status}`} role="img" aria-label={words[status]} title={words[status]} />
              <span className="label">{text}</span>
              <small className="soft">{from}</small>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
