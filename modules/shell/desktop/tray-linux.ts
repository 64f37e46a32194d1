/*
 * Puts an icon with a menu into the desktop's panel by offering two objects on the session bus,
 * one for the icon and one for the menu, and announcing them to the panel's watcher. From then on
 * the panel drives: it reads properties and layouts, and its calls end in `onActivate` or in an
 * item's `click`. The objects are exported and the bus name is requested before registering, since
 * the panel may read them at once. Item numbers are positions in a list that is rebuilt with each
 * new menu. Without a bus or a watcher there is no tray.
 */
import { readFile } from 'node:fs/promises';
import dbus from 'dbus-next';
import { PNG } from 'pngjs';
import { call, connectSessionBus, disconnect } from '#shell/desktop/session-bus';
import type { System } from '#shell/desktop/system';
import { pressedModifiers } from '#shell/desktop/x11-modifiers';
import type { Desktop, MenuItem, Tray } from '#shell/types';

const { Variant } = dbus;
const { Interface, ACCESS_READ } = dbus.interface;

/**
 * Spread into a call that names no interface, for which `call` takes the destination: the watcher
 * uses one name for both.
 */
const WATCHER = { destination: 'org.kde.StatusNotifierWatcher', path: '/StatusNotifierWatcher' };
const MENU_PATH = '/MenuBar';

type Pixmap = [width: number, height: number, argb: Buffer];

async function readPixmap(file: string): Promise<Pixmap> {
  const { width, height, data } = PNG.sync.read(await readFile(file));
  const argb = Buffer.alloc(data.length);
  // Moves alpha from the last byte to the first: the pixel 11 22 33 FF is read as 0x112233FF,
  // shifted to 0x00112233 and joined with 0xFF000000, giving FF 11 22 33. The final `>>> 0`
  // matters because bit operations yield signed numbers, and `writeUInt32BE` refuses negative
  // ones.
  for (let at = 0; at < data.length; at += 4)
    argb.writeUInt32BE(((data.readUInt32BE(at) >>> 8) | (data.readUInt8(at + 3) << 24)) >>> 0, at);
  return [width, height, argb];
}

const readable = (signatures: Record<string, string>) =>
  Object.fromEntries(Object.entries(signatures).map(([name, signature]) => [name, { signature, access: ACCESS_READ as 'read' }]));

/** What the panel reads of the icon, by the names of the protocol. */
class StatusItem extends Interface {
  Category = 'ApplicationStatus';
  Status = 'Active';
  IconName = '';
  ItemIsMenu = false;
  /**
   * Has to be the path under which the menu is exported, or the panel finds no items.
   */
  Menu = MENU_PATH;
  Id: string;
  Title: string;
  IconPixmap: Pixmap[];
  ToolTip: [icon: string, pixmap: Pixmap[], title: string, text: string];
  readonly #onActivate: () => void;

  constructor(title: string, icon: Pixmap, onActivate: () => void) {
    super('org.kde.StatusNotifierItem');
    this.Id = title;
    this.Title = title;
    this.IconPixmap = [icon];
    this.ToolTip = ['', [], title, ''];
    this.#onActivate = onActivate;
  }
  Activate() {
    this.#onActivate();
  }
  /**
   * The panel may call these three as well; they are answered, and nothing happens.
   */
  SecondaryActivate() {}
  ContextMenu() {}
  Scroll() {}
}
// The signatures must fit the fields' values: `a(iiay)` is a list of `Pixmap`, each with width,
// height and bytes.
StatusItem.configureMembers({
  properties: readable({
    Category: 's',
    Id: 's',
    Title: 's',
    Status: 's',
    IconName: 's',
    IconPixmap: 'a(iiay)',
    ToolTip: '(sa(iiay)ss)',
    Menu: 'o',
    ItemIsMenu: 'b',
  }),
  methods: {
    Activate: { inSignature: 'ii' },
    SecondaryActivate: { inSignature: 'ii' },
    ContextMenu: { inSignature: 'ii' },
    Scroll: { inSignature: 'is' },
  },
});

type Properties = Record<string, dbus.Variant>;
/**
 * Has the shape of `(ia{sv}av)`. A bus signature can't contain itself, so each child is wrapped in
 * a variant that carries its own.
 */
type Layout = [id: number, properties: Properties, children: dbus.Variant<Layout>[]];

/**
 * Keys not listed pass unchanged: `CmdOrCtrl+Shift+Q` becomes `Control`, `Shift`, `Q`.
 */
const KEYS: Record<string, string> = { Command: 'Super', Cmd: 'Super', Ctrl: 'Control', CommandOrControl: 'Control', CmdOrCtrl: 'Control' };

function propertiesOf({ type = 'normal', label = '', enabled = true, checked = false, accelerator, submenu }: MenuItem): Properties {
  if (type === 'separator') return { type: new Variant('s', 'separator') };
  return {
    label: new Variant('s', label.replaceAll('_', '__')), // a single one marks the next letter
    enabled: new Variant('b', enabled),
    ...(submenu && { 'children-display': new Variant('s', 'submenu') }),
    ...(accelerator && { shortcut: new Variant('aas', [accelerator.split('+').map((key) => KEYS[key] ?? key)]) }),
    ...((type === 'checkbox' || type === 'radio') && {
      'toggle-type': new Variant('s', type === 'radio' ? 'radio' : 'checkmark'),
      'toggle-state': new Variant('i', checked ? 1 : 0),
    }),
  };
}

/** The menu as the panel reads it. Items are numbered from 1 in the order in which a reader meets them; 0 is the menu itself. */
class Menu extends Interface {
  Version = 3;
  Status = 'normal';
  TextDirection = 'ltr';
  IconThemePath: string[] = [];
  #revision = 0;
  /**
   * Before the first `show` there is just the menu itself, without children, so an early reader
   * gets an empty menu.
   */
  #items: readonly MenuItem[] = [{}];
  readonly #onClick: (item: MenuItem) => void;

  constructor(onClick: (item: MenuItem) => void) {
    super('com.canonical.dbusmenu');
    this.#onClick = onClick;
  }
  /**
   * An item A with the submenu B and C, followed by D, gives A 1, B 2, C 3 and D 4. The list is
   * replaced before the signal goes out, because the panel may respond by asking for the new
   * layout.
   */
  show(submenu: readonly MenuItem[]) {
    const all = (item: MenuItem): MenuItem[] => [item, ...(item.submenu ?? []).flatMap(all)];
    this.#items = all({ submenu });
    this.LayoutUpdated(++this.#revision);
  }
  /**
   * Configured as a signal below, so calling it sends what it returns: the revision, and 0 as the
   * changed part, meaning the whole menu.
   */
  LayoutUpdated(revision: number) {
    return [revision, 0];
  }
  /**
   * A depth of 1 gives only the direct children; -1 never counts down to 0 and so gives the whole
   * tree. Children are found by identity, which works because `#items` holds the very objects of
   * the submenus. An unknown number is answered as an item without content.
   */
  #layout(id: number, depth: number): Layout {
    const item = this.#items[id] ?? {};
    const children = depth === 0 ? [] : (item.submenu ?? []);
    return [
      id,
      propertiesOf(item),
      children.map((child) => new Variant('(ia{sv}av)', this.#layout(this.#items.indexOf(child), depth - 1))),
    ];
  }
  GetLayout(parent: number, depth: number) {
    return [this.#revision, this.#layout(parent, depth)];
  }
  /**
   * No numbers means all items; unknown ones are left out.
   */
  GetGroupProperties(ids: readonly number[]) {
    return (ids.length > 0 ? ids : [...this.#items.keys()]).flatMap((id) => {
      const item = this.#items[id];
      return item ? [[id, propertiesOf(item)]] : [];
    });
  }
  GetProperty(id: number, name: string) {
    return propertiesOf(this.#items[id] ?? {})[name] ?? new Variant('s', '');
  }
  /**
   * Other events, such as hovering, are ignored, and so is a click on a disabled item. An unknown
   * number passes an empty item, which has no `click` to run.
   */
  Event(id: number, event: string) {
    const item = this.#items[id];
    if (event === 'clicked' && item?.enabled !== false) this.#onClick(item ?? {});
  }
  EventGroup(events: readonly [number, string][]) {
    for (const [id, event] of events) this.Event(id, event);
    return [];
  }
  /**
   * False tells the panel that it needn't read the menu again before opening it; changes are
   * announced by `show`.
   */
  AboutToShow() {
    return false;
  }
  AboutToShowGroup() {
    return [[], []];
  }
}
// A method with one outgoing type returns the value itself, one with several an array with an
// entry for each, as `GetLayout` does.
Menu.configureMembers({
  properties: readable({ Version: 'u', Status: 's', TextDirection: 's', IconThemePath: 'as' }),
  methods: {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    GetProperty: { inSignature: 'is', outSignature: 'v' },
    Event: { inSignature: 'isvu' },
    EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
  },
  signals: { LayoutUpdated: { signature: 'ui' } },
});

/**
 * Never reset, so each icon of this process gets a bus name of its own, even after an earlier one
 * was closed.
 */
let icons = 0;

/** An icon in the panel of the user's desktop, by the protocol that the usual panels share. */
export async function createLinuxTray(
  { environment }: System,
  { title, icon, onActivate }: Parameters<Desktop['tray']>[0],
): Promise<Tray | undefined> {
  const bus = await connectSessionBus(environment);
  if (!bus) return undefined;
  const name = `org.kde.StatusNotifierItem-${process.pid}-${++icons}`;
  const register = () => call(bus, { ...WATCHER, member: 'RegisterStatusNotifierItem', signature: 's', body: [name] });

  // The panel's event doesn't tell which keys are held, so they are looked up at the click.
  const menu = new Menu(async ({ click }) => click?.(await pressedModifiers(environment)));
  bus.export('/StatusNotifierItem', new StatusItem(title, await readPixmap(icon), onActivate));
  bus.export(MENU_PATH, menu);
  await bus.requestName(name, 0);
  // `call` answers undefined when there is no watcher or it refuses. A reply without content is an
  // empty array, which is truthy and counts as success.
  if (!(await register())) {
    disconnect(bus);
    return undefined;
  }

  // A panel that was started anew knows no icons.
  const rule = `type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${WATCHER.destination}'`;
  // The bus delivers this signal only to connections that asked for it. Its body holds the name,
  // the old owner and the new one.
  await call(bus, { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', member: 'AddMatch', signature: 's', body: [rule] });
  bus.on('message', ({ member, body }) => {
    if (member === 'NameOwnerChanged' && body[0] === WATCHER.destination && body[2] !== '') void register();
  });

  return {
    setMenu(items) {
      try {
        menu.show(items);
      } catch {
        // the desktop's session is over, and its panel with it
      }
    },
    // Ending the connection also gives up the bus name, by which the panel learns that the icon is
    // gone.
    close: async () => disconnect(bus),
  };
}
