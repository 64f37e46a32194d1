import { AsyncResource } from 'node:async_hooks';
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Output } from 'pdf2json';
import type { PrintAsPdf, PrintedAsPdf } from 'shared/print';
import { getTempFn } from '#get-temp-fn';
import type { Host } from '#host';
import { printFile, tellFailure, tellMissingPrinter } from '#print-jobs';
import type { FindPrint, PrintWindow } from '#print-window';
import { createRunProgram, type RunProgram } from '#run-program';
import type { PdfOptions, ShellWindow } from '#shell/types';
import { showHtml } from '#show-html';

/** SumatraPDF, which comes with the program or has been installed: Windows has no PDF program of its own that prints. */
export function findPdfProgram(applicationFolder: string, platform: NodeJS.Platform = process.platform): string | undefined {
  if (platform !== 'win32') return undefined;
  const folders = [join(applicationFolder, 'res'), 'C:\\Program Files\\SumatraPDF', 'C:\\Program Files (x86)\\SumatraPDF'];
  return folders.map((folder) => join(folder, 'SumatraPDF.exe')).find(existsSync);
}

export type Viewing = Pick<Host, 'shell' | 'desktop' | 'config' | 'log' | 'pdfProgram'>;

/** Shows a PDF in the program that the user has chosen in the tray menu. False when there is none, or when it doesn't start. */
export async function handlePdfExternally(
  { desktop, config, log, pdfProgram }: Viewing,
  file: string,
  run: RunProgram = createRunProgram(process.env),
): Promise<boolean> {
  const viewer = config.get('pdfviewer');
  try {
    if (viewer === 'sumatra' && pdfProgram) await run(pdfProgram, ['-print-dialog', file], { leave: true });
    else if (viewer === 'system') await desktop.openPath(file);
    else return false;
    return true;
  } catch (error) {
    log('error', 'the PDF viewer did not start', error);
    return false;
  }
}

/** Shows a PDF in a window of the program, in the place of what stood there. */
export async function loadPdf({ shell }: Pick<Host, 'shell'>, file: string, name = 'pdf'): Promise<ShellWindow> {
  const window = await shell.open({ name, title: name === 'pdf' ? 'PDF' : `PDF ${name}`, hostAccess: false }, pathToFileURL(file).href);
  await window.focus();
  return window;
}

export async function showPdfInViewer(host: Viewing, file: string): Promise<void> {
  if (!(await handlePdfExternally(host, file))) await loadPdf(host, file);
}

const MM = 1 / 25.4;
const UNITS: Readonly<Record<string, number>> = { in: 1, cm: 10 * MM, mm: MM, px: 1 / 96, pt: 1 / 72 };
/** Width and height in mm, upright. */
const FORMATS: Readonly<Record<string, readonly [number, number]>> = {
  a3: [297, 420],
  a4: [210, 297],
  a5: [148, 210],
  a6: [105, 148],
  letter: [215.9, 279.4],
  legal: [215.9, 355.6],
  tabloid: [279.4, 431.8],
};

/** A length such as "2cm" in inches; one without a unit is in pixels. */
function inches(length: unknown): number | undefined {
  const [, number, unit = 'px'] = /^([\d.]+)\s*(in|cm|mm|px|pt)?$/.exec(String(length ?? '').trim()) ?? [];
  return number === undefined ? undefined : Number(number) * (UNITS[unit] ?? 1);
}

/** The paper that the page settings of a print ask for. A4 without margins is what they start from. */
export function paperOf({
  format = 'A4',
  orientation,
  width,
  height,
  border,
  margin = border,
}: NonNullable<PrintAsPdf['pdfSettings']> = {}): PdfOptions {
  const [across = 0, down = 0] = FORMATS[format.toLowerCase()] ?? FORMATS.a4 ?? [];
  const sides = typeof margin === 'object' && margin !== null ? (margin as Readonly<Record<string, unknown>>) : undefined;
  const side = (name: string) => inches(sides ? sides[name] : margin) ?? 0;
  return {
    landscape: orientation === 'landscape',
    paperWidth: inches(width) ?? across * MM,
    paperHeight: inches(height) ?? down * MM,
    margin: { top: side('top'), right: side('right'), bottom: side('bottom'), left: side('left') },
  };
}

/** Where the last line of text on the last page stands, in mm from its top. What is in colour, such as the page's grey ruler, is no text. */
async function lastLine(file: string): Promise<number | undefined> {
  const { default: PDFParser } = await import('pdf2json');
  const parser = new PDFParser();
  const pages = await new Promise<Output['Pages']>((resolve, reject) => {
    parser.on('pdfParser_dataReady', ({ Pages }) => resolve(Pages));
    parser.on('pdfParser_dataError', reject);
    void parser.loadPDF(file);
  });
  const lines = (pages.at(-1)?.Texts ?? []).filter((text) => !('oc' in text)).map(({ y }) => y);
  const UNITS_IN_50_MM = 8.86;
  return lines.length > 0 ? (Math.max(...lines) * 50) / UNITS_IN_50_MM : undefined;
}

/** PDFs that print pages have the host make, print and show. */
export function registerPdfOutput(host: Host, findPrint: FindPrint): void {
  const { shell, desktop, log } = host;
  let made = 0;

  const toPdf = async (html: string, base: string, settings: PrintAsPdf['pdfSettings']): Promise<string> => {
    const file = getTempFn();
    const { url, preload } = showHtml(html, base);
    const window = await shell.open({ name: `pdf-maker-${++made}`, hidden: true, hostAccess: false, preload }, url);
    try {
      await writeFile(file, await window.pdf(paperOf(settings)), { mode: 0o600 });
    } finally {
      await window.close();
    }
    return file;
  };

  /** Whether the printer has it. Otherwise the user gets to see it, unless he has logged out. */
  const isPrinted = async (file: string, printer: string | null | undefined, print: PrintWindow | undefined): Promise<boolean> => {
    const names = (await desktop.printers.list()).map(({ name }) => name);
    if (printer && !names.includes(printer)) {
      await tellMissingPrinter(host, names, { name: printer });
      return false;
    }
    try {
      await printFile(host, file, printer);
      return true;
    } catch (error) {
      if (print?.isLeft) throw error;
      log('error', 'ui-print-as-pdf: not printed', error);
      return false;
    }
  };

  shell.handle('ui-print-as-pdf', async ({ html, pdfSettings, options = {} }, { window }) => {
    const answer = (printed: PrintedAsPdf) => window.closed || window.send('ui-print-as-pdf:reply', printed);
    const print = await findPrint(window.name);
    let goesOn = false;
    try {
      const file = await toPdf(html, window.url, pdfSettings);
      const posTop = options.inspectLastPosition
        ? await lastLine(file).catch((error: unknown) => log('error', 'ui-print-as-pdf: the last line was not found', error))
        : undefined;
      const isDone = options.autoPrint && (await isPrinted(file, options.printerProfile?.printerId, print));
      const close = isDone || (!print?.isLeft && (await handlePdfExternally(host, file)));
      goesOn = close && Boolean(options.goesOn);
      answer({ close, ...(posTop !== undefined && { posTop }) });
      if (!close && !print?.isLeft) await loadPdf(host, file, pdfSettings?.openNewWindow ? `pdf-${++made}` : window.name);
    } catch (error) {
      log('error', 'ui-print-as-pdf', error);
      answer({ close: false });
      await tellFailure(host, error);
    } finally {
      if (print) print.isPrinting = goesOn;
    }
  });

  shell.handleSync('ui-print-pdf', async ({ pdf }, { window }) => {
    try {
      const file = getTempFn();
      await writeFile(file, pdf, { mode: 0o600 });
      if (await handlePdfExternally(host, file)) return { close: true };
      // The page stands still until it is answered, and can't be left before.
      showLater(file, window.name);
    } catch (error) {
      log('error', 'ui-print-pdf', error);
      void tellFailure(host, error);
    }
    return { close: false };
  });
  const showLater = AsyncResource.bind((file: string, name: string) => {
    setImmediate(() => loadPdf(host, file, name).catch((error: unknown) => tellFailure(host, error)));
  });
}
