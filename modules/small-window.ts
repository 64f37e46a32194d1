import type { Host } from '#host';
import type { ShellWindow, WindowTemplate } from '#shell/types';

interface SmallWindow extends Pick<WindowTemplate, 'name' | 'preload'> {
  /** One of the host's own pages, by its path in the application folder. */
  readonly page: string;
  readonly width: number;
  readonly height: number;
}

/** Opens a window of the host in the middle of the main one, which waits for it. One that is open already comes to the front. */
export async function openSmallWindow(
  { shell }: Pick<Host, 'shell'>,
  { page, width, height, ...template }: SmallWindow,
): Promise<ShellWindow> {
  const there = shell.window(template.name);
  if (there) {
    await there.focus().catch(() => {}); // it is just being opened, or closed
    return there;
  }
  const main = shell.window('main');
  const place = await main?.bounds();
  const over = place && place.state !== 'minimized' ? place : await shell.workArea();
  const window = await shell.open(
    {
      ...template,
      hostAccess: true,
      bounds: {
        x: Math.max(0, Math.round(over.x + (over.width - width) / 2)),
        y: Math.max(0, Math.round(over.y + (over.height - height) / 2)),
        width,
        height,
      },
      ...(main && { modalFor: main.name }),
    },
    shell.pageUrl(page),
  );
  if (!window.closed) await window.focus();
  return window;
}
