import { rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { getTempFn } from '#get-temp-fn';
import type { Host } from '#host';
import type { FindPrint, PrintWindow } from '#print-window';

type Telling = Pick<Host, 'desktop'>;

const tell = ({ desktop }: Telling, text: string): Promise<number> =>
  desktop.dialogs.message({ title: 'Tlač nebola úspešná', text, buttons: ['Ok'], kind: 'error' });

/** Says that nothing came out of the printer, and why. */
export const tellFailure = (host: Telling, error: unknown): Promise<number> =>
  tell(host, `Nastala chyba pri tlači.\n${error instanceof Error ? error.message : error}`);

/** Says that the printer of a profile isn't there, and which ones are. In the print menu there is a way out. */
export function tellMissingPrinter(
  host: Telling,
  names: readonly string[],
  missing: 'menu' | { readonly name?: string | null | undefined },
): Promise<number> {
  const inMenu = missing === 'menu';
  const name = !inMenu && missing.name ? ` "${missing.name}"` : '';
  const others = inMenu ? 'Alebo použite jednu z nasledovných názvov: ' : 'Alebo použite jeden z nasledovných názvov tlačiarní:';
  const lines = [
    `POZOR: predvolená tlačiareň${name} nie je k dispozícii.`,
    'Nechajte v nastaveniach zostavy políčko "tlačiareň" prázdne.',
    ...(inMenu ? ['Môžete tiež teraz použiť "Tlač s nastaveniami".'] : []),
    ...(names.length ? [others, ...names.map((one) => `"${one}"`)] : []),
  ];
  return tell(host, lines.join('\n'));
}

/** Prints a PDF on the named printer, else on the one that the user prints on by default. */
export async function printFile({ desktop }: Telling, file: string, printer?: string | null, title?: string): Promise<void> {
  const name = printer || (await desktop.printers.list()).find(({ isDefault }) => isDefault)?.name;
  if (!name) throw new Error('Tento počítač nemá predvolenú tlačiareň.');
  await desktop.printers.printPdf(name, file, title ? { title } : {});
}

/** Prints what print windows show, without any dialog of the system. */
export function registerPrintJobs(host: Host, findPrint: FindPrint): void {
  const { shell, desktop, config, log } = host;
  const { printers, dialogs } = desktop;

  /** Whether this computer has the printer; else the user gets to know which ones it has. */
  const isKnown = async (printer: string | null | undefined, shownName?: string | null): Promise<boolean> => {
    if (!printer) return true;
    const names = (await printers.list()).map(({ name }) => name);
    if (names.includes(printer)) return true;
    await tellMissingPrinter(host, names, { name: shownName });
    return false;
  };

  /** Whether the page is with the printer; else the user knows. */
  const isPrinted = async (print: PrintWindow | undefined, printer: string | null | undefined, copies = 1): Promise<boolean> => {
    const file = getTempFn();
    try {
      if (!print) throw new Error('Okno s tlačivom je zatvorené.');
      await writeFile(file, await print.window.pdf({ preferCssPageSize: true }), { mode: 0o600 });
      // Copies are jobs of their own: within one job some printers give each page several times, and no set is in order.
      for (let copy = 0; copy < copies; copy++) await printFile(host, file, printer, print.options.printTitle);
      return true;
    } catch (error) {
      log('error', 'not printed', error);
      await tellFailure(host, error);
      return false;
    } finally {
      // Windows keeps a file as long as the printing program has it open. What stays goes with the program.
      rm(dirname(file), { recursive: true, force: true, maxRetries: 10 }).catch((error: unknown) => log('warn', 'left behind', error));
    }
  };

  /** The window belongs to its print until that has ended, however it ends. `work` answers whether a further part follows. */
  const whilePrinting = async (print: PrintWindow | undefined, work: () => Promise<boolean>): Promise<void> => {
    if (print) print.isPrinting = true;
    let goesOn = false;
    try {
      goesOn = await work();
    } catch (error) {
      log('error', 'not printed', error);
      await tellFailure(host, error);
    } finally {
      if (print) print.isPrinting = goesOn;
    }
  };

  const ask = async (print: PrintWindow | undefined, box: Parameters<typeof dialogs.message>[0]): Promise<number> => {
    if (print) print.isAsking = true;
    try {
      return await dialogs.message(box);
    } finally {
      if (print) print.isAsking = false;
    }
  };

  shell.handle('ui-print-all', async ({ opts: { printWindowName = 'print', deviceName, copiesCount, quickPrint } }) => {
    const print = await findPrint(printWindowName);
    await whilePrinting(print, async () => {
      const isThere = await isKnown(deviceName, deviceName);
      if (isThere) await isPrinted(print, deviceName, quickPrint ? 1 : Math.max(1, Number(copiesCount) || 1));
      // A window that nobody sees could never be closed by the user.
      if ((isThere && !quickPrint) || print?.options.visible === false) await print?.window.close();
      else if (!isThere) await print?.window.focus(); // the user prints from it some other way
      return false;
    });
  });

  shell.handle('ui-print-wait', async (part, { window: asker }) => {
    const { partIdx, partsCount, message, opts } = part;
    const { printWindowName = 'print', deviceName, quickPrint, partInfo } = opts;
    const print = await findPrint(printWindowName);
    await whilePrinting(print, async () => {
      const isEmpty = partInfo?.skipEmpty && !partInfo.hasContent;
      if (!(await isKnown(deviceName)) || !(isEmpty || (await isPrinted(print, deviceName)))) {
        if (print?.options.visible !== false) await print?.window.focus();
        return false;
      }
      const title = `Tlač ${partIdx}/${partsCount}`;
      if (partIdx === partsCount) {
        await ask(print, { title, text: 'Hotovo.', buttons: ['Ok'] });
        if (!quickPrint) await print?.window.close();
        return false;
      }
      const chosen = await ask(print, {
        title,
        text: message || 'Chcete tlačiť ďalšiu stránku?',
        buttons: ['Pokračuj, tlač ďalšiu stranu teraz', 'Prerušiť, ďalšia strana sa nevytlačí'],
        cancel: 1,
        kind: 'question',
        ...(print && { until: new Promise((closed) => void print.window.on('closed', () => closed(undefined))) }),
      });
      const answer = { ...part, printWindowName, ...(chosen === 1 && { cancel: true }) };
      // The page that would pass it on goes with its user.
      if (print?.isLeft) shell.bus.emit('ui-print-wait-next', answer, printWindowName);
      else asker.send('ui-print-wait-next', answer);
      return chosen === 0;
    });
  });

  shell.handleSync('ui-print-escp', async ({ buffer, options: { base64, printerName, printerProfile } = {} }) => {
    const bytes = typeof buffer === 'string' ? Buffer.from(buffer, base64 ? 'base64' : 'utf8') : buffer;
    const own = config.get<string>('escp');
    const asked = printerName || printerProfile?.printerId;
    try {
      const names = (await printers.list()).map(({ name }) => name);
      // A page may name a printer of this computer; another place, such as a share, only the computer's settings.
      if (asked && asked !== own && !names.includes(asked)) {
        void tellMissingPrinter(host, names, { name: asked }); // the page stands still until it is answered
        return { close: false };
      }
      const printer = asked || own || names.find((name) => name.includes('ESC/P'));
      if (!printer) throw new Error('Nenašla sa tlačiareň kompatibilná s ESC/P.');
      await printers.printRaw(printer, bytes);
      return { close: true };
    } catch (error) {
      log('error', 'ui-print-escp', error);
      void tellFailure(host, error);
      return { close: false };
    }
  });
}
