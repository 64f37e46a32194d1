import { AsyncResource } from 'node:async_hooks';
import { copyFile } from 'node:fs/promises';
import { dirname, join, win32 } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Upgrade } from 'shared/host';
import { isRecord } from 'shared/is-record';
import { isOutdated } from 'shared/updates';
import { download, orTellUser } from '#download';
import { showDummyWindow } from '#dummy';
import { getTempFn } from '#get-temp-fn';
import type { Host } from '#host';
import { runElevated, trustedPublisher, verifyProgram } from '#programs';
import { computer } from '#shell/desktop/system';

const MAIN = ['main'];
const FAILED = 'Problém stiahnutia aktualizácie';

const innerOf = (value: unknown, name: string) => (isRecord(value) && isRecord(value[name]) ? value[name] : {});

/** The installers in a server's list that are newer than this program and can be started here; each with what the user reads of it. */
function newerInstallers(host: Host, updates: unknown, system: typeof computer): Map<string, string> {
  const { log, versionInfo } = host;
  const found = new Map<string, string>();
  if (!trustedPublisher(host, system)) return found;
  const files = ['win', `win${process.arch}`].flatMap((code) => Object.entries(innerOf(updates, `ui-${code}`)));
  for (const [file, definition] of files) {
    if (!file.includes('veskui')) {
      if (!file.includes('veskmd')) log('warn', "can't detect version for %s", file);
      continue;
    }
    const { ver, type } = isRecord(definition) ? definition : {};
    const outdated = isOutdated(versionInfo, definition);
    if (outdated === undefined) log('warn', 'no usable version of %s', file);
    else if (!outdated) continue;
    else if (type === 'nsis') found.set(file, `VeskUI ${ver}`);
    else log('warn', 'unknown upgrade type %s', type);
  }
  return found;
}

/** Where an installer lies: names without a scheme of their own are below the server's address, which may be a folder, too. */
function locationOf(baseUrl: string, file: string): string {
  const SCHEME = /^[a-z][a-z\d+.-]+:(\/\/)?/i; // one letter is a disk
  if (SCHEME.test(file.trim())) return file.trim();
  const whole = `${baseUrl}/${file.trim()}`;
  const scheme = SCHEME.exec(whole)?.[0] ?? '';
  return scheme + whole.slice(scheme.length).replace(/\/{2,}/g, '/');
}

/** Brings an installer to this computer and makes sure whose it is. */
async function fetchInstaller(host: Host, baseUrl: string, file: string, system: typeof computer): Promise<string> {
  const location = locationOf(baseUrl, file);
  const bring = async () => {
    const folder = dirname(getTempFn());
    if (/^(?!file:)[a-z][a-z\d+.-]+:/i.test(location)) {
      const { window } = await host.mainWindow;
      return download(host, window, location, folder, win32.basename(file.trim()), FAILED);
    }
    // Where others may write, it could be another one by the time it starts.
    const there = /^file:/i.test(location) ? fileURLToPath(location) : location;
    const copy = join(folder, win32.basename(there));
    await orTellUser(host, FAILED, () => copyFile(there, copy));
    return copy;
  };
  const installer = await bring();
  return orTellUser(host, FAILED, async () => {
    if (await verifyProgram(host, installer, system).catch(() => false)) return installer;
    throw new Error(`Súbor ${win32.basename(installer)} nemá platný podpis výrobcu, preto sa nenainštaluje.`);
  });
}

/** Offers the updates that data servers have for this program, and installs them. */
export function registerUpdates(host: Host, system = computer): void {
  const { shell, desktop, options, log, trayItems } = host;
  let isOpen = false;
  /** An update that can't be installed doesn't keep anybody from work. */
  let hasFailed = false;
  let isOffered = false;
  let isInTray = false;
  shell.handleSync('ui-update-offered', () => isOffered && !hasFailed, MAIN);

  /** Once one has started, the program ends, so that it can be replaced. */
  const startInstallers = async (installers: readonly string[]): Promise<boolean> => {
    let started = false;
    for (const installer of installers) {
      try {
        await runElevated(host, installer, ['--updated'], { wait: false }, system);
        started = true;
      } catch (error) {
        log('error', `${installer} was not started`, error);
      }
    }
    if (started) return true;
    hasFailed = true;
    const text = 'Inštalácia sa nespustila. Vesk zostáva v doterajšej verzii.';
    void desktop.dialogs.message({ title: FAILED, text, buttons: ['Ok'], kind: 'error' });
    return false;
  };

  // The page that has offered the update stands still until it is answered, so its saving must not be part of the answer.
  const startLater = AsyncResource.bind(async (installers: readonly string[]) => {
    const { quitAfter } = await host.mainWindow;
    setImmediate(quitAfter, () => startInstallers(installers));
  });

  const install = async (baseUrl: string, files: Iterable<string>): Promise<void> => {
    const dummy = await showDummyWindow(host); // the page stands still meanwhile
    const installers: string[] = [];
    try {
      for (const file of files) installers.push(await fetchInstaller(host, baseUrl, file, system));
    } catch (error) {
      hasFailed = true;
      return log('error', 'no update', error);
    } finally {
      await dummy.close();
    }
    startLater(installers);
  };

  /** Asks the user, and does what he says. Answers what is left to be installed. */
  const offer = async ({ baseUrl, updates }: Upgrade): Promise<string | undefined> => {
    const newer = newerInstallers(host, updates, system);
    isOffered = newer.size > 0;
    if (!isOffered) return undefined;
    const versions = [...newer.values()];
    if (isOpen) return versions.join(',');
    isOpen = true;
    try {
      const chosen = await desktop.dialogs.message({
        title: 'Aktualizácia',
        text: `Sú dostupné nové aktualizácie. (${versions.join(', ')})\nChcete reštartovať a aktualizovať aplikáciu teraz ?`,
        buttons: ['Áno, nainštalovať novú verziu teraz!', 'Nie, pripomenúť neskôr.'],
        cancel: 1,
        focus: 1, // who is typing hasn't read it yet
        kind: 'question',
      });
      if (chosen === 0) {
        await install(baseUrl, newer.keys());
        return undefined;
      }
    } finally {
      isOpen = false;
    }
    log('info', 'Upgrade canceled by user.');
    return versions.join(',');
  };

  if (options['updater.enable']) log('info', 'starting automatic app updater');
  shell.handleSync(
    'ui-update-ready',
    async (upgrade) => {
      const versions = options['updater.enable'] ? await offer(upgrade) : undefined;
      if (!versions || isInTray) return '';
      isInTray = true;
      log('info', 'there is new version available, adding to tray menu');
      const askAgain = async () => {
        log('info', `there is new version ${await offer(upgrade)} available, from tray check`);
      };
      trayItems.items.push({ type: 'separator' }, { label: `Aktualizovať na ${versions}`, click: askAgain });
      trayItems.changed();
      return '';
    },
    MAIN,
  );
}
