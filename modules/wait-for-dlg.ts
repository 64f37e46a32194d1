import type { Host } from '#host';
import type { ShellWindow } from '#shell/types';

const SIZE = { width: 320, height: 150 };

/** Says what is being waited for, and keeps the user out of the main window meanwhile. Whoever opens it closes it. */
export async function waitForDlg({ shell }: Pick<Host, 'shell'>, text: string, parent = 'main'): Promise<ShellWindow> {
  const over = (await shell.window(parent)?.bounds()) ?? (await shell.workArea());
  const middle = (from: number, size: number, own: number) => Math.max(0, Math.round(from + (size - own) / 2));
  const bounds = { ...SIZE, x: middle(over.x, over.width, SIZE.width), y: middle(over.y, over.height, SIZE.height) };
  const window = await shell.open(
    { name: 'wait', title: 'Chvíľu strpenia', hostAccess: false, bounds, modalFor: parent },
    shell.pageUrl('res/wait.html'),
  );
  try {
    await window.evaluate(`setTitle(${JSON.stringify(text)})`);
    await window.focus();
  } catch (error) {
    if (!window.closed) throw error; // the user was faster, and waits all the same
  }
  return window;
}
