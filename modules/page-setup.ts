import type {} from 'shared/host';
import type { Host } from '#host';
import { withoutQuery } from '#log';
import type { ShellWindow } from '#shell/types';

/**
 * Runs first in every page that the host opens: leaves the workstation's name and the program's version in the page's
 * storage, reports errors that nothing caught and, in development, takes the developer's shortcuts.
 */
export function pageSetup({ options, versionInfo }: Pick<Host, 'options' | 'versionInfo'>): string {
  const values = { vesk_hostname: options.hostname, vesk_version_info: versionInfo };
  const page = (stored: Record<string, string>, developerKeys: boolean) => {
    try {
      for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
    } catch {
      // a page without storage, such as a blank one
    }
    const report = (error: unknown) =>
      globalThis.host?.send('page-error', error instanceof Error ? (error.stack ?? error.message) : String(error));
    // The browser's remark that an observer was called late is no error of the page.
    addEventListener('error', ({ error, message }) => message.startsWith('ResizeObserver') || report(error ?? message));
    addEventListener('unhandledrejection', ({ reason }) => report(reason));
    // Where AltGr types a sign, as on P, Windows reports Ctrl+Alt like it; only the press of AltGr before tells them apart.
    let altGr = false;
    addEventListener(
      'keydown',
      (event) => {
        const { key, code, ctrlKey, altKey, metaKey, shiftKey, repeat } = event;
        const ctrlAlt = event.getModifierState('AltGraph') || (ctrlKey && altKey);
        altGr = key === 'AltGraph' || (altGr && ctrlAlt);
        const command = navigator.platform.startsWith('Mac') ? metaKey && altKey && !ctrlKey : ctrlAlt && !metaKey;
        if (code !== 'KeyP' || !command || shiftKey || altGr) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        if (!repeat) globalThis.host?.send('support-key');
      },
      true,
    );
    if (!developerKeys) return;
    addEventListener('keydown', ({ ctrlKey, key }) => {
      if (ctrlKey && key === 'F12') globalThis.host?.send('developer-tools');
      if (ctrlKey && key === 'r') globalThis.host?.send('developer-reload');
    });
  };
  return `(${page})(${JSON.stringify(values)}, ${options['devtools.enable']})`;
}

interface FailedLoads {
  /** Has seen to it that the user knows. */
  readonly isTold?: (url: string) => boolean;
  /** The pages are an outside service's: no restart of ours helps when it is down. */
  readonly isOutside?: boolean;
}

/** A page that can't be loaded is replaced by one that says so. */
export function watchLoads(
  window: ShellWindow,
  { shell, config, log }: Pick<Host, 'shell' | 'config' | 'log'>,
  { isTold, isOutside }: FailedLoads = {},
): void {
  const failurePage = shell.pageUrl('res/load-failure.html');
  const contact = config.get<string>('contactUrl');
  window.on('load-failed', ({ url, code, text }) => {
    const ABORTED = -3;
    if (code === ABORTED || url.startsWith(failurePage)) {
      log('debug', `onLoadFailure ignored: ${[window.title, window.url, url].map(withoutQuery).join(' | ')}`);
      return;
    }
    log('warn', `onLoadFailure: ${window.title} ${withoutQuery(url)} (${text})`);
    if (isTold?.(url)) return;
    const about = new URLSearchParams({ ...(contact && { contact }), ...(isOutside && { service: new URL(url).hostname }) });
    window.load(`${failurePage}?${about}`).catch((error: unknown) => log('warn', 'the failure page could not be shown', error));
  });
}
