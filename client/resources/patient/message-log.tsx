import './message-log.css';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useSelector } from 'react-redux';
import { qvAuditStatuses } from 'shared/cs/practice';
import { formatDate } from 'shared/dates';
import { matchesKey } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { qvAuditInfo } from '#configs/session-info';
import { type LogRecord, selCurrentPatientLogsCollection } from '#reducers/patient';
import { emptyCollection } from '#reducers/slice-reducers-helpers';
import { truncate } from '#resources/converters/truncate';

const SUMMARY = 60;
const statuses: Readonly<Record<number, string>> = {
  [qvAuditStatuses.error]: 'Neodoslané',
  [qvAuditStatuses.progress]: 'Odosiela sa',
  [qvAuditStatuses.success]: 'Odoslané',
};

/** Whoever wrote it, a message is shown as text. */
function Message({ message }: { readonly message: LogRecord }) {
  const { type, time, data } = message;
  const { status = Number.NaN, to = '', subject, text } = data;
  const body = String(text ?? '');
  return (
    <details>
      <summary>
        <span className="icon" title={type === 'sms' ? 'SMS' : 'E-mail'}>
          {qvAuditInfo(message, 'type-title')}
        </span>
        <span className="icon" style={{ color: qvAuditInfo(message, 'icon-style')?.replace('color: ', '') }} title={statuses[status]}>
          {qvAuditInfo(message, 'state-icon')}
        </span>
        <time dateTime={time}>{formatDate(new Date(time), 'DD.MM.YY HH:mm')}</time>
        <span className="subject">{truncate(String(subject || body), SUMMARY)}</span>
        <span className="soft">{String(to)}</span>
      </summary>
      <p>{body}</p>
    </details>
  );
}

/** The e-mails and text messages to the open patient, each opening into its text. */
export function MessageLog() {
  const messages = useSelector(selCurrentPatientLogsCollection);
  const { items, list } = messages;
  const area = useRef<HTMLElement>(null);
  const rows = () => [...(area.current?.querySelectorAll('summary') ?? [])];
  // biome-ignore lint/correctness/useExhaustiveDependencies: the messages come after the page
  useEffect(() => {
    if (document.activeElement === document.body) rows()[0]?.focus();
  }, [list.length]);
  const onKeyDown = (event: KeyboardEvent) => {
    const step = matchesKey(hotkeyMap.focusNext, event.nativeEvent) ? 1 : matchesKey(hotkeyMap.focusPrev, event.nativeEvent) ? -1 : 0;
    const index = rows().indexOf(event.target as HTMLElement);
    if (!step || index < 0) return;
    event.preventDefault();
    rows()
      .at((index + step) % list.length)
      ?.focus();
  };
  return (
    <section ref={area} className="message-log" aria-label="Komunikačný log" onKeyDown={onKeyDown}>
      {list.map((key) => items[key] && <Message key={key} message={items[key]} />)}
      {/* As long as the server hasn't answered, nobody knows. */}
      {list.length === 0 && messages !== emptyCollection && (
        <p className="nothing soft">Pacientovi zatiaľ nebola napísaná žiadna správa.</p>
      )}
    </section>
  );
}
