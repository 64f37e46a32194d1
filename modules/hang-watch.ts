import { setTimeout as pause } from 'node:timers/promises';
import type { Host } from '#host';
import type { ShellWindow } from '#shell/types';

const LOOK_MS = 2_000;
const HANGS_MS = 8_000;
const ASK_AGAIN_MS = 30_000;

/**
 * A page that is caught in its own script takes no key, and its window can't even be closed: the browser waits for the page's
 * consent. The user decides whether to wait or to end the script; the page then goes on with all that was typed.
 */
export async function watchHangs(window: ShellWindow, { desktop, log }: Pick<Host, 'desktop' | 'log'>): Promise<void> {
  while (!window.closed) {
    await pause(LOOK_MS, undefined, { ref: false });
    if (await window.responds(HANGS_MS)) continue;
    log('warn', `the page of the window ${window.name} does not respond`);
    const back = untilBack(window);
    const choice = await desktop.dialogs.message({
      title: 'Program neodpovedá',
      text: 'Program je už dlhšie zaneprázdnený a nedá sa ani zavrieť. Môžete počkať, alebo prerušiť, čo práve robí. Čo ste napísali, zostane.',
      buttons: ['Počkať', 'Prerušiť'],
      cancel: 0,
      kind: 'error',
      until: back,
    });
    if (choice === 1) await window.wake();
    else await Promise.race([back, pause(ASK_AGAIN_MS, undefined, { ref: false })]);
  }
}

async function untilBack(window: ShellWindow): Promise<void> {
  while (!window.closed && !(await window.responds())) await pause(LOOK_MS, undefined, { ref: false });
}
