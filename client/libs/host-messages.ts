import type { HostAnswers, HostChannels, HostPayload } from 'shared/host';
import type { PushMessages, UiMessage } from 'shared/md';
import { createCbDispatchSearch } from '#libs/callback-repo';
import type { PrintedFile } from '#libs/files';
import { loadPart } from '#libs/report-error';
import { dispatch } from '#libs/store';
import { execProtocol } from '#libs/vesk-link';
import { getVmRef } from '#libs/view-models';
import { analyzeVeskIssues, sendLogForTicket } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';
import { sagaPatientSendMessage } from '#reducers/patient';
import { untilPause } from '#services/dialogs';

/** What the host tells the page on its own, on the channel `e2ui`. */
interface HostMessage {
  readonly type: string;
  readonly payload?: Readonly<Record<string, unknown>>;
}

async function addFile(printed: PrintedFile): Promise<void> {
  const files = await loadPart(() => import('#libs/files'));
  await files?.addPrintedFile(printed);
}

/** Where batches of the monthly closing were saved last. */
const BATCH_FOLDER = 'defaultPathUzavierka';

export function handleE2Ui({ type, payload = {} }: HostMessage): void {
  if (type === 'save-path-ui-process-bundle') localStorage.setItem(BATCH_FOLDER, String(payload.defaultPath));
  // The user has picked a drug in the window of the drug database.
  else if (type === 'dispatch-search-item') {
    const searchBar = getVmRef('searchBar') || undefined;
    if (payload.query) createCbDispatchSearch(String(payload.query), { token: searchBar?.token ?? null })();
  }
  // A telephone exchange opens the caller while the doctor writes: the rest of his sentence would stand in the search.
  else if (type === 'protocol') {
    if (payload.href) void untilPause().then(() => execProtocol(String(payload.href)));
  }
  // A device, or another of the host's works that nobody waits for, has something to say.
  else if (type === 'ui-dispatch-message') dispatch(redAddUiMessage(payload as UiMessage));
  // What a print window shows is to be mailed to its patient.
  else if (type === 'vesk-exchange-send-email') dispatch(sagaPatientSendMessage(payload as Parameters<typeof sagaPatientSendMessage>[0]));
  else if (type === 'patient-add-file') void addFile(payload as unknown as PrintedFile);
  else if (type === 'give-log-for-ticket') dispatch(sendLogForTicket());
  else if (type === 'analyze-vesk-issues') dispatch(analyzeVeskIssues({ ticketId: String(payload.ticketId) }));
  // Plug-ins come and go; what they are good for is for other pages.
  else if (type !== 'file-watcher-change' && type !== 'file-watcher-all') console.warn('unknown handleE2Ui message', type, payload);
}

/** The host takes a finished batch over and asks where it shall go. */
export const qvDesktopProcessBundle = (bundle: PushMessages['PROCESS_BUNDLE']): void =>
  globalThis.host?.send('ui-process-bundle', { defaultPath: localStorage.getItem(BATCH_FOLDER), ...bundle });

/** Asks the host, which answers on the channel of the same name behind which ":re" stands. */
export const askHost = <K extends keyof HostAnswers>(channel: K, ...request: HostPayload<K>): Promise<HostAnswers[K]> =>
  new Promise((resolve, reject) => {
    const { host } = globalThis;
    if (!host) return reject(new Error(`${channel} is answered inside the desktop program only`));
    const stop = host.on(`${channel}:re`, (answer: HostAnswers[K]) => {
      stop();
      resolve(answer);
    });
    host.send(channel, ...request);
  });

/** Has the user choose a folder, or a file. Fails when he chooses none. */
export const selectFolderDialog = (options?: HostChannels['ui-folder-select']): Promise<string> =>
  new Promise((resolve, reject) => {
    const { host } = globalThis;
    if (!host) return reject(new Error('Not allowed in browser'));
    const stop = host.on('ui-folder-selected', (chosen: readonly string[] | null) => {
      stop();
      const [path] = chosen ?? [];
      if (path) resolve(path);
      else reject(new Error('cancel'));
    });
    host.send('ui-folder-select', options);
  });
