import { newId } from 'shared/new-id';
import { call, delay, select, spawn } from 'typed-redux-saga';
import { getVeskHostname } from '#libs/hostname';
import { runCommands, showNews } from '#libs/run-commands';
import { serUiStarted } from '#reducers/app';
import { type CurrentUserState, selCurrentUser, selInstallation, serCuLogout } from '#reducers/current-user';
import { takeEach } from '#sagas/saga-helpers';
import { askCloud, hasCloud, openCloud, remoteLog, subscribeInCloud, tellCloud } from '#services/cloud';

// Commands from outside: of the maker's cloud service, and of other programs on this computer.

/** Whom the cloud takes to be working here: null after a logout, nothing before the first start. */
let announcement: Readonly<Record<string, unknown>> | null | undefined;

const announce = (): void => {
  if (announcement !== undefined) tellCloud('ui-user', announcement);
};

const describeUser = ({ userName, ci, identities = {} }: CurrentUserState, inst: string) => ({
  inst,
  user: userName.trim(),
  ci,
  is: Object.keys(identities),
  cvi: localStorage.getItem('vesk_version_info'),
  hostname: getVeskHostname(),
});

let installation: { readonly inst: string; readonly leave: () => void } | undefined;

const fetchOptions = (): void => askCloud('ui-get-options', (payload) => runCommands({ cmd: 'options', payload }, 'cloud'));

/** Takes the commands for this installation, on one channel however often the user is loaded. */
function joinInstallation(inst: string): void {
  if (installation?.inst === inst) {
    fetchOptions();
    return;
  }
  installation?.leave();
  installation = { inst, leave: subscribeInCloud(`inst-${inst}`, (message) => runCommands(message, 'cloud'), fetchOptions) };
}

/** The first page has the connection to itself for so long. */
const AFTER_START = 1000;
let opening: Promise<void> | undefined;

async function connect(): Promise<void> {
  await openCloud(announce);
  subscribeInCloud('vesk-news', showNews, () => askCloud('ui-get-news', showNews));
  globalThis.host?.on('vesk-remote-log', ({ kind, payload }: { readonly kind: string; readonly payload: unknown }) =>
    remoteLog(kind, payload, 1),
  );
}

function* announceUser(): Generator<unknown, void> {
  const state = yield* select();
  const inst = selInstallation(state);
  announcement = describeUser(selCurrentUser(state), inst);
  if (!opening) yield* delay(AFTER_START);
  opening ??= connect();
  try {
    yield* call(() => opening);
  } catch (error) {
    console.error('no cloud service yet', error);
    opening = undefined; // the next start tries again
    return;
  }
  joinInstallation(inst);
  announce();
}

const LAST_USED = 'last_used_page';

/** A browser may have several patients open side by side, each on a page of its own. A program means the page that was used last. */
function hearPrograms(): void {
  const page = newId();
  const noteUse = () => localStorage.setItem(LAST_USED, page);
  const isMeant = () => [page, null].includes(localStorage.getItem(LAST_USED));
  noteUse();
  addEventListener('focus', noteUse);
  addEventListener('pagehide', () => isMeant() && localStorage.removeItem(LAST_USED));
  new BroadcastChannel('vesk-cmd').onmessage = ({ data }) => isMeant() && runCommands(data, 'program');
}

let hearsPrograms = false;

function* workUiStarted(): Generator<unknown, void> {
  if (!hearsPrograms) hearPrograms();
  hearsPrograms = true;
  if (hasCloud()) yield* spawn(announceUser);
}

export default function* watchSocketclusterSagas(): Generator<unknown, void> {
  yield* takeEach(serUiStarted, workUiStarted);
  yield* takeEach(serCuLogout, function* () {
    announcement = null;
    yield* call(announce);
  });
}
