import type { Host } from '#host';

const [WIDTH, HEIGHT] = [250, 120];

/** Shows that the program is at work while it has nothing else to show. Whoever opens the window closes it. */
export async function showDummyWindow({ shell }: Pick<Host, 'shell'>): Promise<{ close(): Promise<void> }> {
  const { x, y, width, height } = await shell.workArea();
  const bounds = { x: Math.round(x + (width - WIDTH) / 2), y: Math.round(y + (height - HEIGHT) / 2), width: WIDTH, height: HEIGHT };
  const window = await shell.open({ name: 'working', title: 'Pracujem...', hostAccess: false, bounds }, shell.pageUrl('res/working.html'));
  return { close: async () => (window.closed ? undefined : window.close()) };
}
