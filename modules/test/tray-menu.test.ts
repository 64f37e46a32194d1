/*
 * Runs the tray menu against a made-up host and checks its labels, its marks and what clicks on it
 * do. `start` builds the host, opens the tray and hands back helpers that look into the menu set
 * last. Clicks leave their traces in `place`, `happened` and the config. The config lives in a
 * temporary folder made anew for each test, so a second `start` within a test meets what the first
 * one has stored.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openConfig } from '../config.ts';
import type { Host } from '../host.ts';
import type { Bounds, MenuItem, WindowState } from '../shell/types.ts';
import { openTray } from '../tray-menu.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tray-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const LARGE = { x: 0, y: 0, width: 2560, height: 1440 };

/** Opens the tray beside a main window and answers how its menu is used. */
async function start({ options = {}, server, screen = LARGE }: { options?: object; server?: object; screen?: Bounds } = {}) {
  // Stands for the real window: `setBounds` and `setState` write into this one object, and the
  // tests read the outcome from it.
  const place = { x: 10, y: 20, width: 1500, height: 900, state: 'normal' as WindowState };
  const happened: string[] = [];
  let menu: readonly MenuItem[] = [];
  const config = openConfig(folder);
  const window = {
    bounds: async () => place,
    setBounds: async (bounds: Partial<Bounds>) => Object.assign(place, bounds),
    setState: async (state: WindowState) => Object.assign(place, { state }),
    reload: async () => happened.push('reload'),
  };
  // `openTray` puts its own function in place of this empty `changed`.
  const trayItems: Host['trayItems'] = { items: [], changed: () => {} };
  const host = {
    ...{ config, options, server, log: () => {}, applicationFolder: '/app', trayItems },
    shell: { displays: async () => [{ workArea: screen }], workArea: async () => screen },
    desktop: {
      launchesAtLogin: async () => true,
      setLaunchAtLogin: async (on: boolean) => happened.push(`at login: ${on}`),
      reveal: async (path: string) => happened.push(`reveal ${path}`),
      tray: async () => ({
        // The menu is handed over whole each time, so the last one replaces those before it.
        setMenu: (items: readonly MenuItem[]) => {
          menu = items;
        },
      }),
    },
    mainWindow: Promise.resolve({ window, quit: () => happened.push('quit') }),
    end: () => happened.push('end'),
    atEnd: () => {},
  } as unknown as Host;
  await openTray(host);

  // The default is evaluated at each call, so this reads the menu as it is then and not as it was
  // at the start.
  const labels = (items = menu) => items.map(({ label }) => label);
  const below = (name: string) => menu.find(({ label }) => label === name)?.submenu ?? [];
  const sizes = () => below('Veľkosť okna');
  const viewers = () => below('PDF prehliadač');
  // Looks through the top level first, then through the two submenus. A label that isn't there
  // does nothing and raises no error, so a test has to check the effect of its click.
  const click = async (label: string, keys = { shift: false, ctrl: false }) => {
    await ([...menu, ...sizes(), ...viewers()].find((item) => item.label === label)?.click?.(keys) as unknown);
  };
  return {
    place,
    happened,
    config,
    trayItems,
    labels,
    sizes: () => labels(sizes()),
    viewers: () => viewers().map(({ label, checked }) => `${checked ? '*' : ''}${label}`),
    click,
    item: (label: string) => menu.find((one) => one.label === label),
  };
}

test('a saved window comes back as it was', async () => {
  const { click, place, config, sizes } = await start();
  // Nothing is saved yet, so "Ako uložené" is missing; the screen of 2560x1440 is large enough for
  // the last item.
  expect(sizes()).toEqual(['Uložiť', 'Minimum (1280x600)', 'Maximum', '1920x1026']);
  await click('Maximum');
  // "Maximum" has changed only the state, so the size of 1500x900 is saved together with
  // `isMaximized`.
  await click('Uložiť');
  expect(config.get('win-size')).toEqual({
    x: 10,
    y: 20,
    width: 1500,
    height: 900,
    isMinimized: false,
    isMaximized: true,
    isFullScreen: false,
  });
  await click('Minimum (1280x600)');
  expect(place).toMatchObject({ width: 1280, height: 600, state: 'normal' });
  // Saving has built the menu anew, which is how the item for the saved window got into it.
  expect(sizes()).toContain('Ako uložené');
  await click('Ako uložené');
  expect(place).toMatchObject({ width: 1500, height: 900, state: 'maximized' });
});

test.each([
  [1060, 'normal'], // half of it is still on the screen
  [2500, 'maximized'], // its own screen is gone
])('a window saved %d pixels from the left edge comes back %s', async (x, state) => {
  // With a width of 1500 on a screen of 1920, a window at 1060 still shows 860 pixels, more than
  // half of it. At 2500 it would begin beyond the right edge.
  const { click, place, config } = await start({ screen: { x: 0, y: 0, width: 1920, height: 1200 } });
  await click('Uložiť');
  // Changes only the left edge within the saved window; size and flags stay as they were saved.
  config.set('win-size.x', x);
  await click('Ako uložené');
  // The window stood at 10 before, so both 1060 and 0 show that it was moved.
  expect(place).toMatchObject({ x: state === 'normal' ? x : 0, state });
});

test('items that need a large screen, a server of this program or an option come only then', async () => {
  // The height would do, but the width has to be above 1920, not equal to it.
  const plain = await start({ screen: { x: 0, y: 0, width: 1920, height: 1080 } });
  expect(plain.labels()).toEqual([
    'Veľkosť okna',
    'PDF prehliadač',
    'Test klávesnice',
    'Reset obrazovky!',
    'O aplikácii VeskUI',
    'Ukončiť',
  ]);
  expect(plain.sizes()).not.toContain('1920x1026');

  const full = await start({
    options: { 'autolaunch.menu': true },
    server: { running: true, address: 'http://127.0.0.1:1', logFile: '/data/main.log', backup: async () => '' },
  });
  expect(full.labels()).toEqual([
    'Zapni pri štarte',
    'Veľkosť okna',
    'Test klávesnice',
    'Vzdialená podpora',
    'Vzdialená podpora 2',
    'Nahlásiť problém (Ctrl+Alt+P)',
    'PDF prehliadač',
    'Reset obrazovky!',
    'Zálohovanie servera...',
    'Lokalita dátových súborov',
    'O aplikácii VeskUI',
    'Ukončiť',
  ]);
  // The log file is known here, so its place is shown without a message.
  await full.click('Lokalita dátových súborov');
  // The host says that the program launches at login, so the first click turns it off.
  await full.click('Zapni pri štarte');
  expect(full.item('Zapni pri štarte')?.checked).toBe(false);
  expect(full.happened).toEqual(['reveal /data/main.log', 'at login: false']);

  // Stored in the shared folder, so the next `start` finds it and leaves out the support's items.
  full.config.set('support-disable', 1);
  expect((await start({ server: { running: true, address: 'http://127.0.0.1:1' } })).labels().slice(0, 3)).toEqual([
    ...['Veľkosť okna', 'PDF prehliadač', 'Reset obrazovky!'],
  ]);
});

test('the screen is reset by a click, the program forced to end by one with a key held', async () => {
  const { click, happened } = await start();
  await click('Reset obrazovky!');
  // With Ctrl held the same item ends the program and doesn't reload, hence a single "reload"
  // below.
  await click('Reset obrazovky!', { shift: false, ctrl: true });
  await click('Ukončiť');
  expect(happened).toEqual(['reload', 'end', 'quit']);
});

test('the user chooses where PDFs are shown', async () => {
  const { viewers, click, config } = await start();
  config.set('pdfviewer', 'sumatra'); // it isn't installed any more
  // The stored viewer isn't on offer, so the mark falls back to the internal one. This second tray
  // only reads; the click below goes to the first.
  expect((await start()).viewers()).toEqual(['*Interný', 'Systémový PDF prehliadač']);
  await click('Systémový PDF prehliadač');
  expect([config.get('pdfviewer'), viewers()]).toEqual(['system', ['Interný', '*Systémový PDF prehliadač']]);
});

test('what comes while the program runs is at the end of the menu', async () => {
  const { labels, trayItems } = await start();
  // Adding an item alone doesn't alter the menu shown; `changed` has to be called after it.
  trayItems.items.push({ label: 'Aktualizovať' });
  trayItems.changed();
  expect(labels().slice(-2)).toEqual(['Ukončiť', 'Aktualizovať']);
});
