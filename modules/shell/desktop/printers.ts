/*
 * Lists the system's printers and sends them PDF files or raw bytes. Windows goes through
 * PowerShell and a separate PDF program, everything else through the CUPS command line programs;
 * the platform decides once, when the printers are created, and both sides offer the same three
 * operations. Nothing is cached: each call starts programs anew, so a list shows the printers of
 * that moment. A print job whose program fails rejects with that program's own words.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isMissingProgram } from '#run-program';
import { powershell } from '#shell/desktop/powershell';
import { mustRun, type System } from '#shell/desktop/system';
import type { Printer, Printers } from '#shell/types';

const TITLE = 'VESK';

/** Printers of systems with CUPS. */
function createCupsPrinters(system: System): Printers {
  // The programs' words are read below, so they have to speak English; names and descriptions keep their accents.
  const environment = { LC_ALL: 'C.UTF-8' };
  // Uses `run` and not `mustRun`, so an exit code other than 0 is no error here: whatever was
  // printed is read, and empty output means no entries.
  const lpstat = async (...args: string[]) => {
    try {
      return (await system.run('lpstat', args, { environment })).output;
    } catch (error) {
      if (isMissingProgram(error)) return ''; // no printing system: no printers
      throw error;
    }
  };
  // Without a file among its arguments `lp` prints its standard input. `printRaw` relies on this
  // to hand over bytes, while `printPdf` names a file and passes no input.
  const lp = (printer: string, args: readonly string[], input?: Uint8Array) =>
    mustRun(system, 'lp', ['-d', printer, ...args], { environment, ...(input && { input }) });

  return {
    async list() {
      // The names from `-e` decide what is listed. The other two answers only add to them, so a
      // printer missing there still appears, described by its name and not as the default.
      const [names, details, standard] = await Promise.all([lpstat('-e'), lpstat('-l', '-p'), lpstat('-d')]);
      // Skips the indented lines between a printer's first line and its description: `printer
      // Office is idle.`, then an indented `Description: 2nd floor`, gives the pair `Office` and
      // `2nd floor`.
      const descriptions = new Map(
        [...details.matchAll(/^printer (\S+)(?:.*\n\s+)+?Description: (.*)$/gm)].map(([, name = '', text = '']) => [name, text]),
      );
      // Takes the last word after a colon, so `system default destination: Office` gives `Office`.
      // Without such an ending the result is undefined, and no printer is marked as default.
      const defaultName = /: (\S+)\s*$/.exec(standard)?.[1];
      return names
        .split('\n')
        .filter(Boolean)
        .map((name): Printer => ({ name, description: descriptions.get(name) || name, isDefault: name === defaultName }));
    },
    // Two copies on A4 become `lp -d Office -n 2 -t VESK -o media=A4 -- file`. The `--` ends the
    // options, so a file name that begins with a dash is still read as a file.
    async printPdf(printer, file, { copies = 1, media, title = TITLE } = {}) {
      await lp(printer, ['-n', String(copies), '-t', title, ...(media ? ['-o', `media=${media}`] : []), '--', file]);
    },
    // `raw` makes CUPS pass the bytes on unconverted, so they must already be in a language that
    // the printer understands.
    async printRaw(printer, bytes, title = TITLE) {
      await lp(printer, ['-t', title, '-o', 'raw'], bytes);
    },
  };
}

/**
 * The `@( )` keeps the answer a list even for one printer or none; without it a single printer
 * would arrive as a plain object.
 */
const LIST = `$answer = @(Get-CimInstance Win32_Printer | ForEach-Object {
  @{ name = $_.Name; description = if ($_.Comment) { $_.Comment } else { $_.Name }; isDefault = [bool]$_.Default } })`;

// The spooler takes bytes as they are only through its own functions.
const RAW = `Add-Type -TypeDefinition @'
using System; using System.ComponentModel; using System.Runtime.InteropServices;
public static class Spooler {
  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)] class Document { public string Name; public string File; public string Type; }
  [DllImport("winspool.drv", CharSet = CharSet.Unicode, SetLastError = true)] static extern bool OpenPrinter(string name, out IntPtr printer, IntPtr defaults);
  [DllImport("winspool.drv", CharSet = CharSet.Unicode, SetLastError = true)] static extern int StartDocPrinter(IntPtr printer, int level, [In] Document document);
  [DllImport("winspool.drv", SetLastError = true)] static extern bool WritePrinter(IntPtr printer, byte[] bytes, int count, out int written);
  [DllImport("winspool.drv", SetLastError = true)] static extern bool EndDocPrinter(IntPtr printer);
  [DllImport("winspool.drv")] static extern bool ClosePrinter(IntPtr printer);
  static void Must(bool done) { if (!done) throw new Win32Exception(); }
  public static void Print(string name, string title, byte[] bytes) {
    IntPtr printer; int written;
    Must(OpenPrinter(name, out printer, IntPtr.Zero));
    try {
      Must(StartDocPrinter(printer, 1, new Document { Name = title, Type = "RAW" }) != 0);
      Must(WritePrinter(printer, bytes, bytes.Length, out written) && written == bytes.Length);
      Must(EndDocPrinter(printer));
    } finally { ClosePrinter(printer); }
  }
}
'@
[Spooler]::Print($request.printer, $request.title, [IO.File]::ReadAllBytes($request.file))`;

/** Windows prints bytes and lists printers by itself, but needs a PDF program to print a document on a named printer. */
function createWindowsPrinters(system: System, pdfProgram: string | undefined): Printers {
  return {
    list: () => powershell<Printer[]>(system, LIST),
    async printPdf(printer, file, { copies = 1, media } = {}) {
      if (!pdfProgram) throw new Error('Na tlač dokumentu na zvolenej tlačiarni je potrebný program SumatraPDF.');
      // Two copies on A4 give `2x,paper=A4`; without options it is just `1x`.
      const settings = [`${copies}x`, ...(media ? [`paper=${media}`] : [])].join(',');
      await mustRun(system, pdfProgram, ['-print-to', printer, '-print-settings', settings, '-silent', file]);
    },
    // The request reaches the script as JSON in an environment variable, which suits a path but
    // not a whole job, so the bytes travel in a file. Each job has a folder of its own, and jobs
    // running at once can't overwrite each other's `print.bin`.
    async printRaw(printer, bytes, title = TITLE) {
      const folder = await mkdtemp(join(tmpdir(), 'vesk-print-'));
      try {
        const file = join(folder, 'print.bin');
        await writeFile(file, bytes);
        await powershell(system, RAW, { printer, title, file });
      } finally {
        // The script has been awaited by now and no longer needs the file; the folder also goes
        // when printing failed.
        await rm(folder, { recursive: true, force: true });
      }
    },
  };
}

/** `pdfProgram` is SumatraPDF's file, where it is installed. */
export const createPrinters = (system: System, pdfProgram?: string): Printers =>
  system.platform === 'win32' ? createWindowsPrinters(system, pdfProgram) : createCupsPrinters(system);
