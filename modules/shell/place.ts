import { setTimeout as pause } from 'node:timers/promises';
import type { Session } from '#shell/protocol';
import type { Bounds, ShellWindow, WindowState } from '#shell/types';

/** Size, position and state of the window that shows a target. */
export function placeOf(browser: Session, targetId: string): Pick<ShellWindow, 'bounds' | 'setBounds' | 'setState'> {
  const find = () => browser.send('Browser.getWindowForTarget', { targetId });

  const setState = async (state: WindowState): Promise<void> => {
    // The browser refuses to go from one special state to another.
    if (state !== 'normal') await setState('normal');
    const { windowId, bounds } = await find();
    if (bounds.windowState === state) return;
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: state } });
    // The system's window manager takes its time, and needn't obey.
    const TRIES = 100;
    for (let tries = 0; tries < TRIES && (await find()).bounds.windowState !== state; tries++) await pause(20);
  };

  return {
    setState,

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
