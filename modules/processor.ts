import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, posix, relative, resolve, sep } from 'node:path';
import { unzipSync } from 'fflate';
import { escapeHtml } from 'shared/escape-html';
import type { UiMessage } from 'shared/md';
import { REPORT_PAGE } from 'shared/print';
import { getTempFn } from '#get-temp-fn';
import type { Host } from '#host';
import { whenDrawn } from '#print-window';

// What the data server has prepared for export: files for insurers, and invoices as data that the program makes PDFs of.

/** One thing to do with the archive's files. `dest` lies below the batch's folder; with a slash at its end it is a folder. */
interface Job {
  readonly cmd: string;
  readonly src: string;
  readonly dest: string;
  readonly data?: { readonly _print?: string };
}

/** Makes a PDF of the report, out of its data. */
type PrintReport = (report: string, data: unknown) => Promise<Buffer>;

interface Processing {
  readonly print: PrintReport;
  readonly onStep: (step: number, of: number) => void;
  /** Why one of the jobs came to nothing. */
  readonly onFailure: (error: unknown) => void;
}

const DIRECTOR = '_post-proc.json';

/** How long a report may take to be drawn. */
const PATIENCE = 20_000;

/** The place of a relative path, strictly inside a folder. Archives are written on systems with either kind of slash. */
export function inside(folder: string, path: unknown): string | undefined {
  if (typeof path !== 'string') return undefined;
  const place = resolve(folder, path.replaceAll('\\', '/'));
  return place !== folder && place.startsWith(folder + sep) ? place : undefined;
}

/** Batches lie in folders named by the company: the one above them is kept for the next time, whichever of them was chosen. */
export function baseOf(chosen: string, ico: string): string {
  const parts = chosen.split(sep);
  const at = parts.indexOf(ico);
  return at > 0 ? parts.slice(0, at).join(sep) || sep : chosen;
}

type Files = Readonly<Record<string, Uint8Array>>;

/** The files that a job names: one, or those of a folder by their paths in it. */
function filesOf(files: Files, src: string): readonly (readonly [name: string, content: Uint8Array])[] {
  const path = posix.normalize(src.replaceAll('\\', '/')).replace(/\/$/, '');
  const file = Object.hasOwn(files, path) ? files[path] : undefined;
  if (file) return [['', file]];
  return Object.entries(files).flatMap(([name, content]) =>
    name.startsWith(`${path}/`) && !name.endsWith('/') ? [[name.slice(path.length + 1), content] as const] : [],
  );
}

/**
 * Carries out what an archive says, into a new folder that then takes the place of an earlier export. Answers that folder and the
 * sources that failed. An archive that can't be read, or that names a place outside the folder chosen, changes nothing.
 */
export async function processArchive(
  archive: Uint8Array,
  base: string,
  { print, onStep, onFailure }: Processing,
): Promise<{ readonly folder: string; readonly failed: readonly string[] }> {
  const files = unzipSync(archive);
  const { head, jobs } = JSON.parse(new TextDecoder().decode(files[DIRECTOR])) as { head?: { dest?: unknown }; jobs?: readonly Job[] };
  const folder = inside(resolve(base), head?.dest);
  if (!folder || !Array.isArray(jobs)) throw new Error('the archive does not say where its files belong');
  const made = `${folder}.${randomUUID()}`;
  const failed: string[] = [];

  const run = async ({ cmd, src, dest, data }: Job) => {
    const target = inside(made, /[\\/]$/.test(dest) ? `${dest}/${posix.basename(src.replaceAll('\\', '/'))}` : dest);
    const sources = filesOf(files, src);
    if (!target || sources.length === 0) throw new Error('no such file in the archive, or no place for it');
    for (const [name, content] of sources) {
      const file = name ? inside(target, name) : target;
      if (!file) throw new Error(`no place for ${name}`);
      const written = cmd === 'cp' ? content : await print(String(data?._print), JSON.parse(new TextDecoder().decode(content)));
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, written);
    }
  };
  try {
    await mkdir(made, { recursive: true });
    for (const [index, job] of jobs.entries()) {
      onStep(index + 1, jobs.length);
      if (job.cmd !== 'cp' && job.cmd !== 'print-pdf') continue;
      await run(job).catch((error: unknown) => {
        onFailure(error);
        failed.push(String(job.src));
      });
    }
    // The earlier export is there until the new one can take its place.
    const former = `${made}.old`;
    const isAgain = existsSync(folder);
    if (isAgain) await rename(folder, former);
    await rename(made, folder).catch(async (error: unknown) => {
      if (isAgain) await rename(former, folder);
      throw error;
    });
    await rm(former, { recursive: true, force: true });
  } catch (error) {
    await rm(made, { recursive: true, force: true });
    throw error;
  }
  return { folder, failed };
}

const ID = 'e-processor';

/** Takes over the batches that the data server has exported, into a folder that the user chooses. */
export function registerProcessor({ desktop, log, shell }: Host): void {
  let windows = 0;

  /** In a page of the data server's own reports that reaches nothing but its data. */
  const printReport =
    (uiPage: string): PrintReport =>
    async (report, data) => {
      if (!/^[\w-]+$/.test(report)) throw new Error(`no name of a report: ${report}`);
      const url = new URL(REPORT_PAGE, uiPage).href;
      const qvprint = { src: report, printTitle: 'Export', data, autoPrint: false };
      const preload = `if (location.href === ${JSON.stringify(url)}) globalThis.qvprint = ${JSON.stringify(qvprint)};`;
      const window = await shell.open({ name: `pdf-maker-batch-${++windows}`, hidden: true, hostAccess: false, preload }, url);
      try {
        await window.evaluate(`(${whenDrawn})(${PATIENCE})`);
        return await window.pdf({ preferCssPageSize: true });
      } finally {
        await window.close();
      }
    };

  shell.handle(
    'ui-process-bundle',
    async ({ url, defaultPath, ico = '' }, { window }) => {
      const tell = (message: UiMessage) => window.send('e2ui', { type: 'ui-dispatch-message', payload: { id: ID, ...message } });
      if (new URL(url).origin !== new URL(window.url).origin) throw new Error(`not from the data server of this page: ${url}`);
      const title = 'Vyberte adresár kam sa uložia výsledky';
      const startIn = defaultPath && existsSync(defaultPath) ? defaultPath : homedir();
      const [chosen] = (await desktop.dialogs.open({ title, what: 'folder', startIn })) ?? [];
      if (!chosen) return;
      const base = baseOf(chosen, ico);
      const file = getTempFn('.zip');
      try {
        await shell.download(window, url, dirname(file), relative(dirname(file), file));
        const { folder, failed } = await processArchive(await readFile(file), base, {
          print: printReport(window.url),
          onFailure: (error) => log('error', 'a part of a batch was not exported', error),
          onStep: (step, of) => tell({ text: `exportujem súbory dávky ${step}/${of}` }),
        });
        tell({ text: true });
        window.send('e2ui', { type: 'save-path-ui-process-bundle', payload: { defaultPath: base } });
        const text = `Dávkové súbory boli vytvorené do adresára "${escapeHtml(folder)}".`;
        if (failed.length === 0) tell({ text, autoremove: 10_000, severity: 1 });
        else tell({ text: `${text} Chýbajú v ňom: ${escapeHtml(failed.join(', '))}.`, severity: 10 });
        if (process.platform !== 'linux') await desktop.reveal(folder);
      } catch (error) {
        log('error', 'ui-process-bundle', error);
        tell({ text: 'Dávkové súbory sa nepodarilo exportovať. Skôr exportované súbory ostali bez zmeny.', severity: 10 });
      } finally {
        await rm(file, { force: true });
      }
    },
    ['main'],
  );
}
