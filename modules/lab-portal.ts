import { setTimeout as pause } from 'node:timers/promises';
import type { PortalLogin } from 'shared/sites';
import type { Host } from '#host';
import type { SiteScript } from '#site-page';
import { askedAddress, openSite, showOpenSite } from '#site-window';
import { waitForDlg } from '#wait-for-dlg';

/** How long the user is kept waiting for a portal; then he sees how far it got. */
const PATIENCE_MS = 30_000;

/** What a portal's script reports, where it isn't that the window can be shown. */
const CLOSE = 2;
const REFUSED = 4;

interface LabPortal<Task> {
  readonly name: 'alphalab' | 'synlab';
  readonly title: string;
  /** What the user reads while he waits, and when a window of the portal is open already. */
  readonly waiting: string;
  readonly notice: string;
  readonly path: string;
  readonly script: SiteScript<Task>;
  readonly task: Task;
  readonly login: PortalLogin;
  /** The portal is shown after so long, whatever it does. */
  readonly shownAfter?: number;
  /** What the user reads when the portal refuses the login. */
  readonly refused?: string;
}

/** Portals that have been asked for, until they have a window: on a slow computer the user presses again before. */
const opening = new Set<string>();

/** Works on a laboratory's portal in a window that the user gets to see when everything is filled in. */
export async function openLabPortal<Task>(host: Host, portal: LabPortal<Task>): Promise<void> {
  const { name, notice, title, path } = portal;
  if (await showOpenSite(host, name, notice)) return;
  const start = await askedAddress(host, name, title, path);
  if (!start || opening.has(name)) return;
  opening.add(name);
  try {
    await workOnPortal(host, portal, start);
  } finally {
    opening.delete(name);
  }
}

async function workOnPortal<Task>(host: Host, portal: LabPortal<Task>, start: URL): Promise<void> {
  const { shell, desktop, log } = host;
  const { name, title, waiting, script, task, login, shownAfter, refused } = portal;

  const show = async () => {
    const window = shell.window(name);
    await window?.setState('maximized');
    await window?.focus();
  };
  const wait = await waitForDlg(host, waiting);
  const endWait = async () => {
    if (!wait.closed) await wait.close(); // else the user has closed it himself
  };
  const ended = new AbortController();
  const after = (time: number) => pause(time, undefined, { signal: ended.signal });
  try {
    let report: (code: number) => void = () => {};
    const reported = new Promise<number>((resolve) => {
      report = resolve;
    });
    const take = ({ a: code }: { readonly a: number }) => {
      report(code);
      return !(refused && code === REFUSED); // the user may still log in himself
    };
    const opened = openSite(host, { name, title, start, script, task, login, state: 'minimized', messages: { [`${name}-done`]: take } });
    const gone = opened.then((window) => {
      opening.delete(name);
      return new Promise<undefined>((resolve) => {
        window.on('closed', () => resolve(undefined));
        window.on('load-failed', () => resolve(undefined));
      });
    });
    if (shownAfter) after(shownAfter).then(show, () => {});
    const code = await Promise.race([reported, gone, after(PATIENCE_MS)]);
    log('info', `${name}: ${code ? `reports ${code}` : 'shown as it is'}`);
    await endWait();
    if (code === CLOSE) await shell.window(name)?.close();
    else if (code === REFUSED && refused) await desktop.dialogs.message({ title, text: refused, buttons: ['Ok'], kind: 'error' });
    else await show();
  } finally {
    ended.abort();
    await endWait();
  }
}
