import type { HostChannels } from 'shared/host';
import type { PortalLogin, SiteName } from 'shared/sites';
import type { Host } from '#host';
import { watchLoads } from '#page-setup';
import type { Caller, ShellWindow, WindowState } from '#shell/types';
import { type SiteScript, sitePreload } from '#site-page';

const isHere = (hostname: string) => ['localhost', '127.0.0.1', '[::1]'].includes(hostname);

/**
 * An address on an outside site, from the settings of this computer. Patients' data and passwords go there, so nobody may be able
 * to pass for the site on the way.
 */
export function siteAddress({ config }: Pick<Host, 'config'>, name: SiteName, path = '/'): URL | undefined {
  const root = config.get(`sites.${name}`);
  if (typeof root !== 'string' || !URL.canParse(path, root)) return undefined;
  const url = new URL(path, root);
  return url.protocol === 'https:' || (url.protocol === 'http:' && isHere(url.hostname)) ? url : undefined;
}

/** The same for what the user has asked for: without an address he learns that there is none. */
export async function askedAddress(
  host: Pick<Host, 'config' | 'desktop'>,
  name: SiteName,
  title: string,
  path: string,
): Promise<URL | undefined> {
  const url = siteAddress(host, name, path);
  const text = `${title}: adresa stránky nie je na tomto počítači nastavená.`;
  if (!url) await host.desktop.dialogs.message({ title: 'Informácia', text, buttons: ['Ok'] });
  return url;
}

/** A notice for who works in a site's window. */
export async function tellAt(window: ShellWindow, { desktop }: Pick<Host, 'desktop'>, text: string): Promise<void> {
  await desktop.dialogs.message({ title: 'Informácia', text, buttons: ['Ok'] });
  // The box gives the focus back to the window from which the site was asked for. The user may have closed the site's by now.
  await window.focus().catch(() => {});
}

/** The user has to finish with an open window first: it may hold what he has typed. */
export async function showOpenSite(host: Pick<Host, 'shell' | 'desktop'>, name: string, notice: string): Promise<boolean> {
  const window = host.shell.window(name);
  if (!window) return false;
  if ((await window.bounds()).state === 'minimized') await window.setState('maximized');
  await window.focus();
  await tellAt(window, host, notice);
  return true;
}

type SiteChannel = 'alphalab-done' | 'synlab-done' | 'm-formular-saved' | 'm-formular-close' | 'vrp-filled' | 'printVrp';

interface SiteRun<Task> {
  /** The window's name. */
  readonly name: string;
  readonly title?: string;
  readonly start: URL;
  readonly script: SiteScript<Task>;
  readonly task: Task;
  readonly login?: PortalLogin;
  readonly state: WindowState;
  readonly userAgent?: string;
  /** What the script tells. Once an answer is true, the task is done, and later pages have nothing to do. */
  readonly messages?: { readonly [K in SiteChannel]?: (payload: HostChannels[K]) => boolean | undefined };
}

/** Opens an outside site in a window of its own, where a script of ours works before the site's. */
export async function openSite<Task>(host: Host, run: SiteRun<Task>): Promise<ShellWindow> {
  const { shell } = host;
  const { name, title = '', start, script, state, userAgent, messages = {} } = run;
  const isMeant = ({ origin }: Caller) => origin === start.origin;
  let task: Task | undefined = run.task;
  let login = run.login;

  const ends = [
    shell.handleSync('site-task', (_, caller) => (isMeant(caller) ? { task } : undefined), [name]),
    shell.handleSync(
      'site-login',
      (_, caller) => {
        if (!isMeant(caller)) return undefined;
        const given = login;
        login = undefined;
        return given;
      },
      [name],
    ),
    ...Object.entries(messages).map(([channel, take]) =>
      shell.handle(
        channel as SiteChannel,
        (payload, caller) => {
          if (isMeant(caller) && take(payload as never)) task = undefined;
        },
        [name],
      ),
    ),
  ];
  const end = () => {
    for (const each of ends) each();
  };
  try {
    // The doctor before may still be logged in there, and what this one asks for would go under his name.
    if (login) await shell.forgetSite(start.origin);
    const window = await shell.open(
      { name, title, state, hostAccess: false, preload: sitePreload(script), ...(userAgent && { userAgent }) },
      start.href,
    );
    window.on('closed', end);
    watchLoads(window, host, { isOutside: true });
    return window;
  } catch (error) {
    end();
    throw error;
  }
}
