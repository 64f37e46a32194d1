import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { orTellUser } from '#download';
import { showDummyWindow } from '#dummy';
import type { Host } from '#host';
import { makerAddress } from '#maker';
import { getDownloadLink } from '#platforms';
import { trustedPublisher, verifyProgram } from '#programs';
import { computer, mustRun } from '#shell/desktop/system';

/** A downloaded program is used again for a day. */
const KEPT_MS = 86_400_000;

/** Whether users are offered the program with which the support sees their screen. */
export const offersRemoteSupport = (host: Pick<Host, 'config' | 'server'>): boolean =>
  !host.config.get('support-disable') && makerAddress(host, 'makerSite') !== undefined;

/** Lets the user know that the program is at work, if none of its windows is in front. */
async function whileWorking<T>(host: Pick<Host, 'shell'>, work: () => Promise<T>): Promise<T> {
  const dummy = (await host.shell.focusedWindow()) ? undefined : await showDummyWindow(host);
  return work().finally(() => dummy?.close());
}

/** Downloads the program, or takes the one of today, and starts it if it is the maker's. */
async function startProgram(host: Host, link: string, system: typeof computer): Promise<void> {
  const { shell, log } = host;
  const isKept = (path: string) => {
    const isOld = Date.now() - statSync(path).mtimeMs > KEPT_MS;
    log('info', `${path} is there already and ${isOld ? 'old: it is replaced' : 'used again'}`);
    return !isOld;
  };
  log('info', `downloading ${link}`);
  const file = await whileWorking(host, () => shell.downloadForUser(link, isKept));
  if (!(await verifyProgram(host, file, system))) {
    await rm(file, { force: true }); // nobody shall start it by hand, and the next time it is loaded anew
    throw new Error(`${file} has no valid signature of the publisher`);
  }
  await mustRun(system, file, [], { leave: true });
}

/** The links that are being followed: who is in a hurry asks twice. */
const underWay = new Set<string>();

/**
 * Starts the program with which the support sees this screen. Where it can't be started, and where none would be trusted, its
 * page opens in the user's browser.
 */
export async function callRemoteSupport(host: Host, keyword = 'podpora', system = computer): Promise<void> {
  const { desktop, log } = host;
  const site = makerAddress(host, 'makerSite');
  if (!site) {
    const text = 'Vzdialená podpora: adresa stránky výrobcu nie je na tomto počítači nastavená.';
    await desktop.dialogs.message({ title: 'Informácia', text, buttons: ['Ok'] });
    return;
  }
  const link = getDownloadLink(site, keyword, system.platform);
  if (underWay.has(link)) return;
  underWay.add(link);
  try {
    if (trustedPublisher(host, system)) return await startProgram(host, link, system);
  } catch (error) {
    log('error', 'the program for remote support was not started', error);
  } finally {
    underWay.delete(link);
  }
  await orTellUser(host, 'Adresu sa nepodarilo otvoriť', () => desktop.openExternal(link));
}

/** Has the maker's tool repair the rules of the Windows firewall. What it says is for whoever sees the console. */
export async function callFirewallFix({ log }: Pick<Host, 'log'>, system = computer): Promise<void> {
  console.log('fix firewall START');
  try {
    const { code, output, errors } = await system.run('vesk-cmd.exe', ['fw-setup']);
    if (output) console.log(output);
    if (errors) console.error(errors);
    if (code !== 0) throw new Error(`it ended with ${code}`);
    console.log('fix firewall DONE');
  } catch (error) {
    log('error', 'the firewall was not repaired', error);
  }
}

/** Shows what the computer reports for each key. */
export async function callTestHotkeys({ shell }: Pick<Host, 'shell'>): Promise<void> {
  const open = shell.window('hotkeys');
  if (open) return open.focus();
  const { x, y } = await shell.workArea();
  const bounds = { x: x + 80, y: y + 40, width: 800, height: 600 };
  await shell.open({ name: 'hotkeys', title: 'Test klávesnice', hostAccess: false, bounds }, shell.pageUrl('res/hotkeys.html'));
}

/** Pages ask for remote support, too. */
export function registerRemoteSupport(host: Host): void {
  host.shell.handle('ui-remote-support', (asked) => callRemoteSupport(host, asked?.keyword || undefined));
}
