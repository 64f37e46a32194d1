/*
 * Checks the tray from the side of the desktop. On Linux the test starts a private message bus and
 * plays the panel itself: it takes the watcher's name, collects the icons that register, and reads
 * and clicks their menus over D-Bus. Bus, folder and list of icons are renewed for each of these
 * tests, so nothing carries over. On Windows the helper program is replaced by a fake run
 * function, whose input stream and line callback stand for the two directions of the talk.
 */
import type { ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import dbus from 'dbus-next';
import { PNG } from 'pngjs';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { RunOptions, RunProgram } from '../../run-program.ts';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import type { MenuItem } from '../../shell/types.ts';
import { startXvfb } from '../xvfb.ts';
import { installed, startBus, stop } from './programs.ts';

const PROGRAM = { name: 'Vesk', command: ['vesk'] };
/**
 * The same text serves as the bus name a panel owns and as the name of its interface.
 */
const WATCHER = 'org.kde.StatusNotifierWatcher';

/**
 * Children arrive wrapped in variants, which is why they are reached through `value`.
 */
type Layout = [id: number, properties: Record<string, dbus.Variant>, children: { value: Layout }[]];

/** The menu as a panel shows it: label or kind, mark, and what is inside. */
const shown = ([, properties, children]: Layout): unknown => {
  // The properties are variants too and are unwrapped first. A chosen radio item then reads
  // ['Interný', 'radio 1'], and an item without `enabled` counts as enabled.
  const {
    label,
    type,
    enabled,
    'toggle-type': toggle,
    'toggle-state': state,
  } = Object.fromEntries(Object.entries(properties).map(([name, { value }]) => [name, value]));
  return [
    label ?? type,
    ...(toggle ? [`${toggle} ${state}`] : []),
    ...(enabled === false ? ['off'] : []),
    ...children.map(({ value }) => shown(value)),
  ];
};

describe.skipIf(!installed('dbus-daemon'))('the tray on a message bus of its own', () => {
  let daemon: ChildProcess;
  let environment: NodeJS.ProcessEnv;
  let panel: dbus.MessageBus;
  let folder: string;
  const icons: string[] = [];

  // Plays the panel's registry: an icon that announces itself leaves its bus name in `icons`,
  // where the tests find whom to talk to.
  class Watcher extends dbus.interface.Interface {
    RegisterStatusNotifierItem(name: string) {
      icons.push(name);
    }
  }
  // dbus-next has to be told the signature; here it is one string coming in.
  Watcher.configureMembers({ methods: { RegisterStatusNotifierItem: { inSignature: 's' } } });

  beforeEach(async () => {
    folder = mkdtempSync(join(tmpdir(), 'tray-'));
    const { address, server } = await startBus(folder);
    daemon = server;
    environment = { ...process.env, DBUS_SESSION_BUS_ADDRESS: address, DISPLAY: '' };
    panel = dbus.sessionBus({ busAddress: address });
    // An error event without a listener would be thrown and end the test run.
    panel.on('error', () => {});
    icons.length = 0;
    const picture = new PNG({ width: 1, height: 1 });
    picture.data.set([0x11, 0x22, 0x33, 0xff]);
    writeFileSync(join(folder, 'icon.png'), PNG.sync.write(picture));
  });
  afterEach(async () => {
    panel.disconnect();
    await stop(daemon);
    rmSync(folder, { recursive: true });
  });

  // `environment` is read at the time of the call, so a test can change it before opening a tray.
  const openTray = (onActivate = () => {}) =>
    createDesktop({ ...PROGRAM, environment }).tray({ title: 'VESK ambulančný IS', icon: join(folder, 'icon.png'), onActivate });
  const startPanel = async () => {
    // The object is exported before the name is taken, so that whoever sees the name appear can
    // already register.
    panel.export('/StatusNotifierWatcher', new Watcher(WATCHER));
    await panel.requestName(WATCHER, 0);
  };
  const menuOf = async (icon: string) => (await panel.getProxyObject(icon, '/MenuBar')).getInterface('com.canonical.dbusmenu');
  const layoutOf = async (icon: string): Promise<Layout> => {
    // Asks from the root (0), at any depth (-1) and for all properties (empty list). The answer is
    // a revision followed by the layout, hence index 1.
    const answer = await (await menuOf(icon)).GetLayout?.(0, -1, []);
    return answer[1];
  };

  test('without a panel there is no tray', async () => {
    expect(await openTray()).toBeUndefined();
    // First the bus ran without a watcher; now there is no bus to reach at all. Both must end in
    // undefined rather than an error.
    environment = { ...environment, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' };
    expect(await openTray()).toBeUndefined();
  });

  test('a panel shows icon and menu, hands clicks over, and gets the icon again when it is restarted', async () => {
    await startPanel();
    const onActivate = vi.fn();
    const tray = await openTray(onActivate);
    const [icon = ''] = icons;
    const item = (await panel.getProxyObject(icon, '/StatusNotifierItem')).getInterface('org.kde.StatusNotifierItem');
    const properties = (await panel.getProxyObject(icon, '/StatusNotifierItem')).getInterface('org.freedesktop.DBus.Properties');
    const pixmaps = await properties.Get?.('org.kde.StatusNotifierItem', 'IconPixmap');
    // The PNG pixel is stored as red, green, blue, alpha (11 22 33 ff), while the panel expects
    // alpha first: ff 11 22 33.
    expect(pixmaps.value).toEqual([[1, 1, Buffer.from([0xff, 0x11, 0x22, 0x33])]]);
    await item.Activate?.(1, 1);
    expect(onActivate).toHaveBeenCalledOnce();

    const click = vi.fn();
    const menu = (pdf: string): MenuItem[] => [
      { type: 'checkbox', label: 'Zapni pri štarte', checked: true, click: () => click('start') },
      { type: 'separator' },
      {
        type: 'submenu',
        label: 'PDF prehliadač',
        submenu: ['Interný', 'Systémový_PDF'].map((label) => ({ type: 'radio', label, checked: label === pdf, click: () => click(label) })),
      },
      { label: 'Ukončiť', enabled: false, accelerator: 'Command+Q', click: () => click('quit') },
    ];
    tray?.setMenu(menu('Interný'));
    const panelMenu = await menuOf(icon);
    // The listener is in place before the menu is set a second time, or the signal could pass
    // unnoticed.
    const updated = new Promise((resolve) => panelMenu.on('LayoutUpdated', resolve));
    const layout = await layoutOf(icon);
    // A single underscore marks an access key in such menus, so the one in Systémový_PDF is
    // doubled for the panel. The click further down still reports the label as it was given.
    expect(shown(layout)).toEqual([
      '',
      ['Zapni pri štarte', 'checkmark 1'],
      ['separator'],
      ['PDF prehliadač', ['Interný', 'radio 1'], ['Systémový__PDF', 'radio 0']],
      ['Ukončiť', 'off'],
    ]);

    const press = (id: number | undefined) => panelMenu.Event?.(id, 'clicked', new dbus.Variant('i', 0), 0);
    // The gap skips the separator. viewer?.[2][1] is the second entry of the submenu,
    // Systémový_PDF.
    const [start, , viewer, quit] = layout[2].map(({ value }) => value);
    for (const pressed of [start, viewer?.[2][1]?.value, quit]) await press(pressed?.[0]);
    // Three items are pressed but two clicks arrive, because a disabled item must ignore the event
    // even if a panel sends it.
    await vi.waitFor(() => expect(click.mock.calls).toEqual([['start'], ['Systémový_PDF']]));
    tray?.setMenu(menu('Systémový_PDF'));
    await updated;
    expect(shown((await layoutOf(icon))[2][2]?.value as Layout)).toEqual([
      'PDF prehliadač',
      ['Interný', 'radio 0'],
      ['Systémový__PDF', 'radio 1'],
    ]);

    // Giving up the name and taking it again looks like a panel restart. The icon has to register
    // once more under the same bus name, so it stands in the list twice.
    await panel.releaseName(WATCHER);
    await panel.requestName(WATCHER, 0);
    await vi.waitFor(() => expect(icons).toEqual([icon, icon]));
    await tray?.close();
    // After closing, nothing answers under the icon's name any longer.
    await vi.waitFor(() => expect(panel.getProxyObject(icon, '/MenuBar')).rejects.toThrow());
  }, 180_000);

  test.skipIf(!installed('Xvfb', 'openbox', 'xdotool'))(
    'a click knows the keys that are held',
    async () => {
      // Held keys are asked of an X display, so this test replaces the empty DISPLAY with a real
      // one before the tray is opened.
      const display = await startXvfb();
      try {
        environment = { ...environment, DISPLAY: display.name };
        await startPanel();
        const tray = await openTray();
        const click = vi.fn();
        tray?.setMenu([{ label: 'Reset obrazovky!', click }]);
        const menu = await menuOf(icons[0] ?? '');
        // The steps build on each other: Shift is released in the same command that presses
        // Control, and the last step leaves no key down.
        for (const [key, held] of [
          ['keydown Shift_L', { shift: true, ctrl: false }],
          ['keyup Shift_L keydown Control_L', { shift: false, ctrl: true }],
          ['keyup Control_L', { shift: false, ctrl: false }],
        ] as const) {
          // Without clearing, a call from an earlier round could satisfy the check.
          click.mockClear();
          await display.run('xdotool', ...key.split(' '));
          // The root has id 0, so the single item is number 1.
          await menu.Event?.(1, 'clicked', new dbus.Variant('i', 0), 0);
          await vi.waitFor(() => expect(click).toHaveBeenCalledWith(held));
        }
        await tray?.close();
      } finally {
        // The display is closed even when an expectation fails, so no X server is left running.
        await display.close();
      }
    },
    180_000,
  );
});

test('on Windows a program beside holds the icon and tells the clicks', async () => {
  let options: RunOptions = {};
  const run: RunProgram = (_file, _args, given = {}) => {
    options = given;
    // The fake program runs until its input ends, as the real one would beside the tray, and then
    // prints its result as a base64 line.
    return new Promise((resolve) => {
      const output = Buffer.from('{"answer":null}').toString('base64');
      (given.input as Readable).on('end', () => resolve({ code: 0, output: `0 None\r\n${output}\r\n`, errors: '' }));
    });
  };
  const onActivate = vi.fn();
  const click = vi.fn();
  const tray = await createDesktop({ ...PROGRAM, platform: 'win32', environment: {}, run }).tray({
    title: 'VESK',
    icon: 'C:\\vesk.ico',
    onActivate,
  });
  const item = (label: string): MenuItem => ({ label, click: (held) => click(label, held) });
  tray?.setMenu([item('Žltá'), { type: 'submenu', label: 'Viac', submenu: [item('Reset'), { type: 'separator' }] }]);
  const line = String((options.input as Readable).read());
  // The menu goes out as one line of printable ASCII, so Žltá has to be escaped; JSON.parse below
  // gives the letters back.
  expect(line).toMatch(/^[ -~]+\n$/);
  const [first, more] = JSON.parse(line);
  expect([first.label, more.submenu[0].label, more.submenu[1].type]).toEqual(['Žltá', 'Reset', 'separator']);
  // A click is told as the item's id and the held keys, with None for no key. An id that no item
  // has and a line that is neither a click nor 'activate' must be passed over.
  for (const said of [`${more.submenu[0].id} Shift, Control`, 'activate', `${first.id} None`, '99 None', 'bnVsbA=='])
    options.onLine?.(said);
  expect(click.mock.calls).toEqual([
    ['Reset', { shift: true, ctrl: true }],
    ['Žltá', { shift: false, ctrl: false }],
  ]);
  expect(onActivate).toHaveBeenCalledOnce();
  // A stream emits its end only when it is read to the end, so without this the fake program would
  // never finish.
  (options.input as Readable).resume();
  await tray?.close();
});
