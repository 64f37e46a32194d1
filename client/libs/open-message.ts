import { buildFullNameFromPatientDoc } from 'shared/clever-data/persons';
import type { MessageAction, UiMessage } from 'shared/md';
import { createCbDispatchSearch, createCbNavigateTo } from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { openUrl } from '#libs/open-url';
import { eventAggregator } from '#libs/page-events';
import { loadPart } from '#libs/report-error';
import { sendToServer } from '#libs/send-to-server';
import { dispatch, globalState } from '#libs/store';
import { sagaMetaAction } from '#reducers/app';
import { hasGrid, isGrid, sagaHandleDownload } from '#reducers/messages';
import { selPatient, selPlace } from '#reducers/patient';
import { actionDropdown, type DropdownItem } from '#resources/components/action-dropdown';
import { openDialog } from '#services/dialogs';

interface OpenMode {
  /** The member of a message that can be opened so. */
  readonly mode: 'html' | 'view' | 'browser' | 'download' | 'grid' | 'field' | 'search' | 'dropdown';
  /** In the menu of modes; a mode without one is no choice. */
  readonly label?: string;
  readonly icon?: string;
  readonly open: (message: UiMessage, anchor?: Element | null) => void;
}

async function popup({ allowSameOrigin, hasOpenInNewWin = true }: UiMessage, source = '', isHtml = false): Promise<void> {
  const loaded = await loadPart(() => import('#resources/components/popups.tsx'));
  void loaded?.uiHtmlPopup(source, isHtml, { allowSameOrigin, hasOpenInNewWin });
}

/** Its window stays when the next patient comes, so it says whose table it is. */
async function openGrid({ id, text, patient: patientId, grid }: UiMessage): Promise<void> {
  const patient = patientId && selPatient(globalState(), patientId);
  const title = [text !== true && text, patient && buildFullNameFromPatientDoc(patient)].filter(Boolean).join(' - ');
  const loaded = await loadPart(() => import('#sagas/apis/prints/grid'));
  if (grid === true) loaded?.openServerGrids(title);
  if (loaded && isGrid(grid)) await loaded.openMessageGrid(grid, title, id === undefined ? undefined : String(id));
}

/** Searches in the named field of the open entry. */
function searchInField({ section, field, search: query }: UiMessage): void {
  const cbDone = (error: unknown) => {
    if (error) return;
    const data = { action: 'search', query };
    eventAggregator.publish('editor_field_action', { section, field, data });
  };
  createCbNavigateTo('patient', { mode: 'session' }, cbDone)();
}

/** The ways in which a message can be opened, the first choice first. */
const openModes: readonly OpenMode[] = [
  { mode: 'html', label: 'HTML', icon: 'chrome_reader_mode', open: (message) => void popup(message, message.html, true) },
  { mode: 'view', label: 'HTML', icon: 'chrome_reader_mode', open: (message) => void popup(message, message.view) },
  { mode: 'browser', label: 'Odkaz', icon: 'link', open: ({ browser = '' }) => openUrl(browser) },
  {
    mode: 'download',
    label: 'Stiahnutie',
    icon: 'file_download',
    open: (message) => void dispatch(sagaHandleDownload(message)),
  },
  { mode: 'grid', label: 'Tabuľka', icon: 'view_list', open: (message) => void openGrid(message) },
  { mode: 'field', open: searchInField },
  {
    mode: 'search',
    label: 'Vyhľadávanie',
    icon: 'search',
    open: ({ search = '', payload }) => createCbDispatchSearch(search, { follow: false, ...payload })(),
  },
  {
    mode: 'dropdown',
    label: 'Viac možností',
    icon: 'menu',
    open: ({ dropdown = [] }, anchor) => actionDropdown.open(anchor, dropdown as readonly DropdownItem[], { dropright: true }),
  },
];

const has = (message: UiMessage, { mode }: OpenMode): boolean => (mode === 'grid' ? hasGrid(message.grid) : Boolean(message[mode]));

const DEFAULT_CONFIG = 'msgConfig';

/** How the user opened a message last time that had several ways; kept for all messages of its kind. */
function preferredMode({ configId = DEFAULT_CONFIG, configDefault }: UiMessage): unknown {
  try {
    return (JSON.parse(localStorage.getItem(configId) ?? 'null') ?? configDefault)?.mode;
  } catch {
    return undefined;
  }
}

/** Opens what the message brings, or does what it proposes. */
export function openMessage(message: UiMessage, anchor?: Element | null, mode: unknown = preferredMode(message)): void {
  const possible = openModes.filter((each) => has(message, each));
  const chosen = possible.find((each) => each.mode === mode) ?? possible[0];
  const action = message.actions?.find(({ code }) => code === message.defaultAction);
  if (chosen) chosen.open(message, anchor);
  else if (action) void executeMessageAction(action);
  else message.action?.(); // back to the record that an error is about
}

/** The icon of a message says how it opens. With several ways it opens their menu, and the choice holds from then on. */
export function withOpenModes(message: UiMessage): UiMessage {
  const choices = openModes.filter((each) => each.label && has(message, each));
  const [first, second] = choices;
  if (!first) return message;
  if (!second) return { ...message, icon: message.icon ?? (first.icon as string) };
  const dropdown = choices.map(({ mode, label = '', icon }) => ({
    label,
    icon,
    callback: () => {
      localStorage.setItem(message.configId ?? DEFAULT_CONFIG, JSON.stringify({ mode }));
      openMessage(message, undefined, mode);
    },
  }));
  return { ...message, icon: 'menu', dropdown };
}

const forms = { sms_code: 'SmsCode', contact_details: 'ContactDetails', elab_register: 'ElabRegister' } as const;

async function openForm(name: string, action: MessageAction): Promise<void> {
  if (!Object.hasOwn(forms, name)) return console.error(`${name} dialog is not supported`);
  const loaded = await loadPart(() => import('#resources/navigation/components/message-forms.tsx'));
  if (loaded) await openDialog(loaded[forms[name as keyof typeof forms]], action);
}

/** What works on the entry that is open. */
const CHANGES_ENTRY = /^(SER|SAGA)_(SESSION|HR|REPORTING)_/;

/** Does what a message, its dialog or a button of the message bar offers. */
export async function executeMessageAction(action: MessageAction): Promise<void> {
  const { code, payload = {}, redux } = action;
  const { patientId, sessionId } = selPlace(globalState());
  const place = { patientId: action.patient ?? patientId, sessionId: action.session ?? sessionId };
  const { _input, _confirm } = payload;
  if (_input) return openForm(String(_input), action);
  if (code === 'search') return createCbDispatchSearch('', { follow: false, ...payload })();
  if (_confirm) {
    const { wasCancelled } = await openPrompt({ body: _confirm === true ? 'Ste si istý ?' : String(_confirm), focusCancel: true });
    if (wasCancelled) return;
  }
  if (code === '_openMessage') openMessage(payload.message as UiMessage, undefined, payload.mode);
  else if (redux) dispatch({ ...sagaMetaAction({ type: code, payload: { ...payload } }), ...(CHANGES_ENTRY.test(code) && { place }) });
  else sendToServer(code, { ...payload });
}

/** Messages and their dialogs are opened wherever the user is, also where the panel isn't shown. */
export function takeMessageEvents(): void {
  eventAggregator.subscribe('message_open', (message) => openMessage(message));
  eventAggregator.subscribe('message_execute_action', (action) => {
    if (action?.code) void executeMessageAction(action);
  });
}
