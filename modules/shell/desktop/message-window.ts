import { answeredByTests } from '#shell/desktop/dialogs';
import type { Bounds, Desktop, Dialogs, Shell } from '#shell/types';

const WIDTH = 480;

const centred = (over: Bounds, height: number): Bounds => ({
  x: Math.max(0, Math.round(over.x + (over.width - WIDTH) / 2)),
  y: Math.max(0, Math.round(over.y + (over.height - height) / 3)),
  width: WIDTH,
  height,
});

/**
 * Shows message boxes as windows of the program's own, from `res/message.html`: they need no helper program, lie over the
 * window in use, which waits for them, and look the same everywhere. The system's boxes remain for when there is no browser.
 */
export function withMessageWindows(desktop: Desktop, shell: Shell): Desktop {
  if (answeredByTests(process.env)) return desktop;
  let count = 0;

  const message: Dialogs['message'] = async (box) => {
    const { until, ...shown } = box;
    const { buttons, cancel = buttons.length - 1 } = box;
    const below = (await shell.focusedWindow()) ?? shell.window('main');
    const place = below && (await below.bounds());
    const over = place && place.state !== 'minimized' ? place : await shell.workArea();
    const window = await shell.open(
      { name: `message-${++count}`, hostAccess: false, bounds: centred(over, 200), ...(below && { modalFor: below.name }) },
      shell.pageUrl('res/message.html'),
    );
    const closed = new Promise<number>((resolve) => window.on('closed', () => resolve(cancel)));
    const ask = async () => {
      const height = await window.evaluate<number>(`show(${JSON.stringify({ ...shown, cancel })})`);
      await window.setBounds(centred(over, height));
      await window.focus();
      return window.evaluate<number>('answer');
    };
    try {
      return await Promise.race([closed, ask(), ...(until ? [until.then(() => cancel)] : [])]);
    } catch (error) {
      if (window.closed) return cancel;
      throw error;
    } finally {
      if (!window.closed) await window.close();
    }
  };

  /** The system may have no program that shows dialogs for files. The user is told, and has chosen nothing. */
  const orSayWhy =
    <O extends { readonly title: string }, A>(choose: (options: O) => Promise<A | null>) =>
    (options: O): Promise<A | null> =>
      choose(options).catch(async (error: Error) => {
        await message({ title: options.title, text: error.message, buttons: ['Ok'], kind: 'error' });
        return null;
      });

  return {
    ...desktop,
    dialogs: {
      message: async (box) => message(box).catch(() => desktop.dialogs.message(box)),
      open: orSayWhy(desktop.dialogs.open),
      save: orSayWhy(desktop.dialogs.save),
    },
  };
}
