import { setTimeout as pause } from 'node:timers/promises';
import type { Session } from '#shell/protocol';
import type { Bounds, ShellWindow, WindowState } from '#shell/types';

interface Place extends Pick<ShellWindow, 'bounds' | 'setBounds' | 'setState'> {
  /** Brings a minimised window back as it was before: maximised, for example. */
  restore(): Promise<void>;
}

/** Size, position and state of the window that shows a target. */
export function placeOf(browser: Session, targetId: string): Place {
  const find = () => browser.send('Browser.getWindowForTarget', { targetId });

  /** Answers the state that the window has then: the system's window manager takes its time, and needn't obey. */
  const ask = async (windowState: WindowState): Promise<WindowState> => {
    const { windowId, bounds } = await find();
    const { windowState: before = 'normal' } = bounds;
    if (before === windowState) return before;
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    const TRIES = 100;
    for (let tries = 0; tries < TRIES; tries++) {
      const { windowState: now = 'normal' } = (await find()).bounds;
      if (now !== before) return now;
      await pause(20);
    }
    return before;
  };
  const setState = async (state: WindowState): Promise<void> => {
    if ((await find()).bounds.windowState === state) return;
    // The browser refuses to go from one special state to another, and what comes back from one may be in the other.
    const now = await ask('normal');
    if (now !== state && now !== 'normal') await ask('normal');
    await ask(state);
  };

  return {
    setState,
    restore: async () => void (await ask('normal')),

    async bounds() {
      const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = (await find()).bounds;
      return { x: left, y: top, width, height, state: windowState };
    },

    async setBounds({ x, y, width, height }: Partial<Bounds>) {
      const wanted = {
        ...(x !== undefined && { left: x }),
        ...(y !== undefined && { top: y }),
        ...(width !== undefined && { width }),
        ...(height !== undefined && { height }),
      };
      if (!Object.keys(wanted).length) return;
      const { windowId, bounds } = await find();
      if (bounds.windowState !== 'normal') await setState('normal');
      await browser.send('Browser.setWindowBounds', { windowId, bounds: wanted });
    },
  };
}
