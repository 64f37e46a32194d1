import { hostname } from 'node:os';
import { atPath, type Settings } from '#config';
import { LEVELS, type Level } from '#log';

/** A word of the command line that can't be followed; its sentence is for whoever typed it. */
export class UsageError extends Error {
  override readonly name = 'UsageError';
}

interface Kinds {
  boolean: boolean;
  text: string;
  level: Level;
  list: readonly string[];
}

interface Option {
  readonly type: keyof Kinds;
  readonly default?: Kinds[keyof Kinds];
  readonly help?: string;
  /** Whether the option has an effect in this run; the others are accepted and not listed. */
  readonly offered?: (run: RunMode) => boolean;
}

/** What of the surroundings decides about options. */
interface RunMode {
  readonly development: boolean;
  readonly serverAvailable: boolean;
}

const withServer = { offered: (run: RunMode) => run.serverAvailable };
const inDevelopment = { offered: (run: RunMode) => run.development };

/** Every option by its dotted name. Its environment variable is `environmentName` of it. */
const OPTIONS = {
  'md.start': { type: 'boolean', default: true, help: 'enable/disable MD server start when app is started', ...withServer },
  'md.command': { type: 'text', help: 'program with which the MD server is run', ...withServer },
  insecure: { type: 'boolean', default: true },
  hostname: { type: 'text', default: hostname() },
  'ui.url': { type: 'text', help: 'URL to load UI from' },
  'updater.enable': { type: 'boolean', default: true, help: 'enable/disable automatic application update' },
  'autolaunch.menu': { type: 'boolean', default: false, help: 'show/hide auto launch item in tray menu' },
  'autolaunch.set': { type: 'boolean', help: 'enable/disable application launch on OS login from command line' },
  'clear.onstart': { type: 'boolean', default: false },
  'systray.disable': { type: 'boolean', default: false },
  'disable-gpu': {
    type: 'boolean',
    default: false,
    help: 'disable hardware acceleration which may cause problem with some graphics cards',
  },
  force: { type: 'boolean', default: false, help: 'force to start new instance of application' },
  'log.level.console': { type: 'level', default: 'verbose', help: 'log level to print in console window' },
  'log.level.file': { type: 'level', default: 'info', help: 'log level to print to log file' },
  userData: { type: 'text', help: "the directory for storing your app's configuration files" },
  'cfg.set': { type: 'list', help: 'set one or more local config variables' },
  'cfg.get': { type: 'text', help: 'print config value from local config' },
  'cfg.del': { type: 'list', help: 'delete one or more local config variables' },
  'cfg.list': { type: 'boolean', help: 'list local config variables' },
  prepareTicket: { type: 'text', help: 'file name to store data about current system state (folder has to exists)' },
  'devtools.enable': {
    type: 'boolean',
    default: true,
    help: 'enables Ctrl+F12 to open devTools and Ctrl+R to reload page',
    ...inDevelopment,
  },
  'devtools.show': { type: 'boolean', default: false, ...inDevelopment },
} as const satisfies Record<string, Option>;

type OptionName = keyof typeof OPTIONS;
type ValueOf<O extends Option> = Kinds[O['type']] | (O extends { readonly default: unknown } ? never : undefined);
export type Options = { readonly [N in OptionName]: ValueOf<(typeof OPTIONS)[N]> };
type Values = Partial<Record<OptionName, unknown>>;

const optionNames = Object.keys(OPTIONS) as OptionName[];
const isOption = (name: string): name is OptionName => Object.hasOwn(OPTIONS, name);
const definition = (name: OptionName): Option => OPTIONS[name];

/** `log.level.file` is VESK_LOG__LEVEL__FILE, `userData` VESK_USER_DATA, `disable-gpu` VESK_DISABLE_GPU. */
export const environmentName = (name: string): string =>
  `VESK_${name.replace(/[A-Z]/g, '_$&').replace(/\./g, '__').replace(/-/g, '_').toUpperCase()}`;

const TRUTH: Record<string, boolean> = { true: true, '1': true, false: false, '0': false };

/** The value of an option from how it was typed or stored; undefined when it can't be one. */
function readValue(type: keyof Kinds, value: unknown): Kinds[keyof Kinds] | undefined {
  if (value === undefined) return undefined;
  if (type === 'boolean') return TRUTH[String(value)];
  if (type === 'level') return LEVELS.find((level) => level === value);
  if (type === 'text') return typeof value === 'string' || typeof value === 'number' ? String(value) : undefined;
  return (Array.isArray(value) ? value : [value]).map(String);
}

/** The settings that the command `config` knows. */
const CONFIG_NAMES = ['doc.path', 'publicKey', 'secretKey', 'support-disable'];

export interface ConfigCommand {
  readonly name: string | undefined;
  readonly value: string | undefined;
  readonly remove: boolean;
  readonly clear: boolean;
}

interface CommandLine {
  readonly help: boolean;
  readonly config: ConfigCommand | undefined;
  /** Options as typed, by name. */
  readonly typed: Values;
  /** Links of the program's own scheme, which the system hands over as plain words. */
  readonly links: readonly string[];
}

const EXPECTED = { boolean: 'true or false', text: 'a value', level: `one of ${LEVELS.join(', ')}`, list: 'one or more values' };

/** Reads the typed words. Only these are checked against the table: surroundings and stored settings may hold anything. */
export function readCommandLine(words: readonly string[]): CommandLine {
  const rest = [...words];
  const typed: Values = {};
  const plain: string[] = [];
  const flags = { help: false, remove: false, clear: false };
  const names = new Map<string, keyof typeof flags>([
    ['-h', 'help'],
    ['--help', 'help'],
    ['-r', 'remove'],
    ['--remove', 'remove'],
    ['--clear', 'clear'],
  ]);

  const nextValue = () => (rest[0]?.startsWith('--') ? undefined : rest.shift());
  const valueFor = (type: keyof Kinds, inline: string | undefined): unknown => {
    if (type === 'list') {
      const items = inline === undefined ? [] : [inline];
      for (let item = nextValue(); item !== undefined; item = nextValue()) items.push(item);
      return items.length > 0 ? items : undefined;
    }
    if (inline !== undefined) return inline;
    if (type === 'boolean') return rest[0] === 'true' || rest[0] === 'false' ? rest.shift() : 'true';
    return nextValue();
  };

  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    const flag = names.get(word);
    if (flag) {
      flags[flag] = true;
    } else if (word.startsWith('-')) {
      const [, name = '', , inline] = /^--([^=]+)(=(.*))?$/s.exec(word) ?? [];
      if (!isOption(name)) throw new UsageError(`Unknown option: ${word.replace(/=.*/s, '')}`);
      const { type } = definition(name);
      const value = readValue(type, valueFor(type, inline));
      if (value === undefined) throw new UsageError(`Option --${name} needs ${EXPECTED[type]}`);
      typed[name] = type === 'list' ? [...((typed[name] as string[]) ?? []), ...(value as string[])] : value;
    } else {
      plain.push(word);
    }
  }

  const links = plain.filter((word) => word.startsWith('vesk:'));
  const [command, name, value, further] = plain.filter((word) => !word.startsWith('vesk:'));
  const unknown = command === 'config' ? further : command;
  if (unknown !== undefined) throw new UsageError(`Unknown argument: ${unknown}`);
  if (command === undefined && (flags.remove || flags.clear))
    throw new UsageError('The options --remove and --clear belong to the command "config"');
  if (command === 'config' && !(flags.help || (flags.clear && name === undefined) || CONFIG_NAMES.includes(name ?? '')))
    throw new UsageError(`The command "config" needs one of these names: ${CONFIG_NAMES.join(', ')}`);
  return {
    help: flags.help,
    config: command === undefined ? undefined : { name, value, remove: flags.remove, clear: flags.clear },
    typed,
    links,
  };
}

/**
 * The options of this run. The typed value wins over the environment, this over the stored settings, these over the table.
 * What the environment or the settings hold in a form that the option can't have is passed over and named to `onUseless`.
 */
export function readOptions(
  typed: Values,
  env: Readonly<Record<string, string | undefined>>,
  stored: Settings,
  run: RunMode,
  onUseless: (where: string) => void,
): Options {
  const usable = (name: OptionName, where: string, value: unknown) => {
    if (value === undefined) return undefined;
    const read = readValue(definition(name).type, value);
    if (read === undefined) onUseless(where);
    return read;
  };
  const choose = (name: OptionName) => {
    if (name.startsWith('devtools.') && !run.development) return false;
    const variable = environmentName(name);
    return (
      typed[name] ??
      usable(name, variable, env[variable] || undefined) ??
      usable(name, `${name} in the settings`, atPath(stored, name)) ??
      (name === 'log.level.console' && run.development ? 'silly' : definition(name).default)
    );
  };
  return Object.fromEntries(optionNames.map((name) => [name, choose(name)])) as unknown as Options;
}

export function helpText(run: RunMode): string {
  const line = (name: string, help = '') => `  ${name.padEnd(26)}${help}`.trimEnd();
  return [
    'Commands:',
    line('(none)', 'start UI'),
    line('config <name> [value]', 'configure common options related to PC'),
    '',
    'Options of "config":',
    line('name', 'name of setting'),
    line('value', 'value to set'),
    line('-r, --remove', 'remove the setting'),
    line('--clear', 'clear ALL settings'),
    '',
    'Options:',
    line('-h, --help', 'show help'),
    ...optionNames.flatMap((name) => {
      const { type, help, offered } = definition(name);
      return offered?.(run) === false ? [] : [line(`--${name}`, `${help ?? ''} [${type}]`.trim())];
    }),
  ].join('\n');
}
