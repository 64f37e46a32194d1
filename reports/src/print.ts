import type { GivePrint, QvPrint } from 'shared/print';

declare global {
  /** What this page is to show. The host sets it before any script runs. */
  var qvprint: QvPrint | undefined;
  var qvGivePrint: GivePrint | undefined;
}

/** The host calls it around a picture for the support. */
const qvDoingScreenshot = (isTaken: unknown): void => void document.body.classList.toggle('gdpr-safe', isTaken === true);
Object.assign(globalThis, { qvDoingScreenshot });

/** In a plain browser the page that opened this one has what is to be shown. */
globalThis.qvprint ??= (window.opener as typeof globalThis | null)?.qvGivePrint?.(window.name);

/** Loads the script that draws this report: it lies beside this one. */
async function load({ src, printTitle }: QvPrint): Promise<void> {
  document.title = printTitle;
  if (!/^[\w-]+$/.test(src)) throw new Error(`no name of a report: ${src}`);
  await import(new URL(`${src}.report.js`, import.meta.url).href);
}

try {
  if (!globalThis.qvprint) throw new Error('nothing was given to print');
  await load(globalThis.qvprint);
} catch (error) {
  console.error(error);
  document.body.textContent = 'Tlačivo sa nepodarilo zobraziť. Zatvorte okno a skúste tlačiť znova.';
}
