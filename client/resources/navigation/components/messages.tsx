import { type KeyboardEvent, type MouseEvent, memo, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useSelector } from 'react-redux';
import { formatDate, isSameDay } from 'shared/dates';
import { matchesKey } from 'shared/keys';
import type { UiMessage } from 'shared/md';
import hotkeyMap from '#configs/hotkeyMap';
import { FocusGroup } from '#libs/focus-group';
import { isOffered, isUseful } from '#libs/message-buttons';
import { executeMessageAction, openMessage, withOpenModes } from '#libs/open-message';
import { copyToClipboard } from '#libs/page-helpers';
import { dispatch } from '#libs/store';
import { toggleMaskPanel } from '#reducers/app';
import { selCurrentUser } from '#reducers/current-user';
import { redAddUiMessage, selMessagesButtons, selMessagesItems, selMessagesList } from '#reducers/messages';
import { selSeesHistory } from '#reducers/patient';
import { actionDropdown } from '#resources/components/action-dropdown';
import { contextMenu } from '#resources/components/context-menu';
import { Html } from '#resources/components/html.tsx';
import { Icon } from '#resources/components/icon.tsx';
import { qvTooltip } from '#resources/components/qv-tooltip';
import { MessagesButtons } from '#resources/navigation/components/messages-buttons.tsx';

const textOf = ({ text }: UiMessage): string => (typeof text === 'string' ? text : '');

function timeOf({ when }: UiMessage): string {
  if (!when) return '';
  const date = new Date(when);
  return formatDate(date, isSameDay(date, new Date()) ? 'HH:mm' : 'DD.MM.YYYY');
}

const copyMessageText = (message: UiMessage) => copyToClipboard(textOf(message), 'text/html');

/** Everything that the support asks about a message. */
function copyMessage(message: UiMessage): void {
  const { from = '', id, when = new Date(), errorText } = message;
  const time = formatDate(new Date(when), 'DD.MM.YYYY HH:mm');
  const lines = [`Modul: ${from}`, `ID: ${id}`, `Čas: ${time}`, errorText && `Chyba: ${errorText}`, textOf(message)];
  copyToClipboard(lines.filter((line) => line !== undefined).join('\n'));
}

const removeMessage = ({ id }: UiMessage) => {
  if (id !== undefined) dispatch(redAddUiMessage({ text: true, id }));
};

/** The panel of messages, with the buttons that stand for the messages of the health services. */
export function Messages() {
  const list = useSelector(selMessagesList);
  const items = useSelector(selMessagesItems);
  const buttons = useSelector(selMessagesButtons);
  useSelector(selCurrentUser); // rights change with the identity
  const seesHistory = useSelector(selSeesHistory);
  const messages = useMemo(
    () =>
      list.flatMap((id) => {
        const message = items[id];
        return message && !message.hide ? withOpenModes(message) : [];
      }),
    [list, items],
  );
  const shownButtons = buttons.filter((button) => !button.hide && isUseful(button));
  const rows = [1, 2].map((row) => shownButtons.filter((button) => (button.row ?? 1) === row)).filter((row) => row.length > 0);

  const lines = useRef<HTMLUListElement>(null);
  // In a long list the answer to a key would come below what is shown.
  const before = useRef(items);
  useEffect(() => {
    const isNew = ({ id }: UiMessage) => items[String(id)] !== before.current[String(id)];
    lines.current?.children[messages.findIndex(isNew)]?.scrollIntoView({ block: 'nearest' });
    before.current = items;
  }, [messages, items]);

  // Whoever deletes a message by the keyboard stands on the next one.
  const deleted = useRef<number>(undefined);
  useLayoutEffect(() => {
    const index = deleted.current;
    deleted.current = undefined;
    const left = lines.current?.children;
    if (index !== undefined && left?.length) (left[Math.min(index, left.length - 1)] as HTMLElement).focus();
  });
  const deleteMessage = (message: UiMessage) => {
    deleted.current = messages.indexOf(message);
    removeMessage(message);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: other messages are other lines
  useEffect(() => {
    const members = [...(lines.current?.children ?? [])] as HTMLElement[];
    return new FocusGroup(members, { wrap: true, stringSearch: true }).activate();
  }, [messages]);

  return (
    <section className="messages" aria-label="Dôležité správy">
      <h2 title="Správy zo systému s ponukou vhodných akcií, ktoré je potrebné pre optimálnu prácu sledovať.">
        {seesHistory && (
          <button
            type="button"
            aria-label="Ukázať masku sekcií"
            title={qvTooltip('maskPanel', 'Ukázať masku sekcií')}
            onClick={() => dispatch(toggleMaskPanel())}
          >
            <Icon name="filter_list" />
          </button>
        )}
        Dôležité správy
      </h2>
      {rows.map((row) => (
        <MessagesButtons key={row[0]?.id} buttons={row} />
      ))}
      <ul ref={lines}>
        {messages.map((message) => (
          <Line key={String(message.id)} message={message} onDelete={deleteMessage} />
        ))}
      </ul>
    </section>
  );
}

interface LineProps {
  readonly message: UiMessage;
  readonly onDelete: (message: UiMessage) => void;
}

const Line = memo(function Line({ message, onDelete }: LineProps) {
  const { icon, dropdown, from, progress, patient, tiny, severity = 0 } = message;
  const actions = (message.actions ?? []).filter(isOffered);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget) return; // the buttons in it have their own keys
    const { nativeEvent } = event;
    const action = [
      [hotkeyMap.enter, () => openMessage(message, event.currentTarget)],
      [hotkeyMap.delete, () => onDelete(message)],
      [hotkeyMap.copyMessage, () => copyMessage(message)],
      [hotkeyMap.copyMessageText, () => copyMessageText(message)],
    ].find(([keys]) => matchesKey(keys as string, nativeEvent))?.[1] as (() => void) | undefined;
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  };
  const showContextMenu = (event: MouseEvent) => {
    event.preventDefault();
    contextMenu.open(
      [
        ...(message.html || message.view ? [{ label: 'Zobraziť správu', callback: () => openMessage(message) }] : []),
        { label: 'Zmazať správu', keyShortcut: hotkeyMap.delete, callback: () => onDelete(message) },
        { label: 'Kopírovať správu', keyShortcut: hotkeyMap.copyMessage, callback: () => copyMessage(message) },
        { label: 'Kopirovat text spravy', keyShortcut: hotkeyMap.copyMessageText, callback: () => copyMessageText(message) },
      ],
      event.clientX,
      event.clientY,
    );
  };
  const showActions = ({ currentTarget }: MouseEvent) =>
    actionDropdown.open(
      currentTarget,
      actions.map((action) => ({ label: action.title, icon: false, callback: () => void executeMessageAction(action) })),
      { dropright: true },
    );
  const openDropdown = ({ currentTarget }: MouseEvent) => openMessage(message, currentTarget, 'dropdown');

  return (
    <li
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a line is worked with the keyboard
      tabIndex={0}
      className={`severity-${severity} ${patient ? 'of-patient' : ''} ${tiny ? 'tiny' : ''}`}
      onDoubleClick={({ currentTarget }) => openMessage(message, currentTarget)}
      onKeyDown={onKeyDown}
      onContextMenu={showContextMenu}
    >
      {icon &&
        (dropdown ? (
          <button type="button" className="icon" aria-label="Viac možností" onClick={openDropdown}>
            {icon}
          </button>
        ) : (
          <Icon name={icon} />
        ))}
      <Html className="text" text={textOf(message)} />
      {progress && <span className="wheel" />}
      {!progress && actions.length > 0 && (
        <button type="button" className="icon" aria-label="Akcie" onClick={showActions}>
          more_vert
        </button>
      )}
      <small className="soft">
        {from && <span>{from}</span>}
        {timeOf(message)}
      </small>
    </li>
  );
});
