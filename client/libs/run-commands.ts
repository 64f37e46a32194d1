import { fixCode } from 'shared/cleverData';
import { toDate } from 'shared/dates';
import { escapeHtml } from 'shared/escape-html';
import { isRecord } from 'shared/is-record';
import type { OpenNewPatient } from 'shared/md';
import { outsideMessage } from '#libs/outside-message';
import { runNamed } from '#libs/search-actions';
import { dispatch, globalState } from '#libs/store';
import { redSetUserOptions } from '#reducers/app';
import { cuChangeIdentity, selGetIdentity } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { openNewPatient, selCurrentPatient } from '#reducers/patient';

type Data = Readonly<Record<string, unknown>>;

/** The maker's cloud service, or another program on this computer. */
export type Sender = 'cloud' | 'program';

interface Payload {
  readonly identity?: { readonly id?: string };
  readonly patient?: OpenNewPatient['patient'];
  readonly params?: Data;
}

const listOf = (given: unknown): readonly unknown[] => (Array.isArray(given) ? given : given ? [given] : []);

const timeOf = (value: unknown) => (typeof value === 'number' ? new Date(value) : toDate(value));

/** Shows what is new, and takes back what isn't any more or not yet. */
export function showNews(given: unknown): void {
  const now = new Date();
  for (const item of isRecord(given) ? listOf(given.news) : []) {
    if (!isRecord(item)) continue;
    const [start, end] = [timeOf(item.startTime), timeOf(item.endTime)];
    const isCurrent = !(end && now >= end) && !(start && now < start);
    const message = outsideMessage(item);
    if (isCurrent) dispatch(redAddUiMessage(message));
    else if (message.id !== undefined) dispatch(redAddUiMessage({ id: message.id, text: true }));
  }
}

/** Goes on as the identity that a command is for. Answers false when the user has none such. */
function changeIdentity({ identity }: Payload): boolean {
  const id = identity?.id;
  if (!id) return true;
  const isOwn = Boolean(selGetIdentity(globalState(), id));
  if (isOwn) dispatch(cuChangeIdentity({ identity: id }));
  else dispatch(redAddUiMessage({ text: `Identita ${escapeHtml(id)} neexistuje`, dialog: { only: true } }));
  return isOwn;
}

/** What only the cloud may say. */
const ofCloud: Readonly<Record<string, (command: Data) => void>> = {
  options: ({ payload }) => void dispatch(redSetUserOptions(isRecord(payload) ? payload : { filter: 0 })),
  notice: ({ data }) => void (isRecord(data) && dispatch(redAddUiMessage(outsideMessage(data)))),
  news: showNews,
};

/** Whom a program names, he is meant, and not who happens to be open. */
const run =
  (tag: 'akcia' | 'tlac') =>
  ([id = '']: readonly string[], { patient, params }: Payload) => {
    const isOther = patient && Object.keys(patient).length > 0 && fixCode(patient.rc) !== selCurrentPatient(globalState())?.code;
    if (isOther) dispatch(openNewPatient({ patient, action: { id: tag, payload: [id], ...(params && { params }) } }));
    else runNamed(tag, id, params?.followParams as Data | undefined);
  };

/** What others may ask for in the name of one of the user's identities. */
const ofAll: Readonly<Record<string, (args: readonly string[], payload: Payload) => void>> = {
  akcia: run('akcia'),
  tlac: run('tlac'),
  'open-patient': ([id = '', ...payload], { patient, params }) => {
    if (patient?.rc) dispatch(openNewPatient({ patient, createPatient: true, action: { id, payload, ...(params && { params }) } }));
    else console.warn("rc was not provided to 'open-patient' action");
  },
};

/** Runs one command. Answers false when none may follow it. */
function runCommand(command: unknown, sender: Sender): boolean {
  const { cmd } = isRecord(command) ? command : {};
  const [name = '', ...args] = typeof cmd === 'string' ? cmd.split('@') : [];
  if (sender === 'cloud' && Object.hasOwn(ofCloud, name)) ofCloud[name]?.(command as Data);
  else if (Object.hasOwn(ofAll, name)) {
    const payload = (command as { readonly payload?: Payload }).payload ?? {};
    if (!changeIdentity(payload)) return false;
    ofAll[name]?.(args, payload);
  } else console.warn('unhandled cmd', cmd);
  return true;
}

/** Runs a command, or several one after another, that reached the page from outside. Never fails. */
export function runCommands(given: unknown, sender: Sender): void {
  try {
    listOf(given).every((command) => runCommand(command, sender));
  } catch (error) {
    console.error('a command failed', error);
  }
}
