import type { ShellWindow } from '#shell/types';

/** Runs in the page, where the user has just pressed a key or clicked. The text goes with the event of a copy that the page itself starts, so nothing in it gets selected. */
export function copyInPage(text: string): boolean {
  const kinds = ['beforecopy', 'copy']; // without a selection, copying is possible only when somebody takes the first one
  const taker = {
    handleEvent(event: ClipboardEvent) {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (event.type === 'copy') event.clipboardData?.setData('text/plain', text);
    },
  } as EventListenerObject;
  for (const kind of kinds) addEventListener(kind, taker, true);
  try {
    return document.execCommand('copy');
  } finally {
    for (const kind of kinds) removeEventListener(kind, taker, true);
  }
}

/**
 * Puts a text on the user's clipboard. The browser does it on every system, for a page in which the user has just
 * pressed a key or clicked.
 */
export async function copyText(window: ShellWindow, text: string): Promise<void> {
  if (!(await window.evaluate<boolean>(`(${copyInPage})(${JSON.stringify(text)})`))) throw new Error('the page may not copy');
}
