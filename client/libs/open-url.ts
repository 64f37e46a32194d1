import { escapeHtml } from 'shared/escape-html';

/** Opens an address outside the application: in the system's browser, or in a new window of this one. */
export function openUrl(url: string): void {
  const { protocol } = new URL(url, location.href);
  if (!['http:', 'https:', 'mailto:', 'tel:'].includes(protocol)) console.warn('not an address to open:', url);
  else if (globalThis.host) globalThis.host.send('ui-open-external-url', { url });
  else window.open(url, '_blank', 'noopener');
}

/** Comes after a text in a frame, so that a document stays one. Its own styles win. */
export const FRAME_STYLE = '<style>:where(body) { font: 14px/20px Roboto, sans-serif }</style>';

/** Shows HTML in a window of its own. It runs apart from this page, whatever it holds. */
export function openContentInNewWin(html: string): void {
  const style = 'position:fixed;inset:0;width:100%;height:100%;border:0';
  const frame = `<iframe sandbox="allow-scripts allow-popups allow-modals" style="${style}" srcdoc="${escapeHtml(html + FRAME_STYLE)}"></iframe>`;
  const address = URL.createObjectURL(
    new Blob([`<!doctype html><meta charset="utf-8"><title>Vesk UI</title>${frame}`], { type: 'text/html' }),
  );
  window.open(address, '_blank', 'noopener');
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
}
