import { inspect } from 'node:util';
import { atPath, type Config, SECRET_SETTINGS } from '#config';
import type { ConfigCommand, Options } from '#options';

/** Every single value under its dotted name; members of a list are named by their positions. */
function leaves(value: unknown, name = ''): [name: string, value: unknown][] {
  if (typeof value !== 'object' || value === null) return [[name, value]];
  return Object.entries(value).flatMap(([key, member]) => leaves(member, name ? `${name}.${key}` : key));
}

/** Of a secret, a line tells only whether it is set. */
const shown = (name: string, value: unknown) => (SECRET_SETTINGS.includes(name) ? (value ? '(set)' : '') : value);

/** The command `config`: prints, sets or deletes one setting. */
export function runConfigCommand(config: Config, { name, value, remove, clear }: ConfigCommand, print: (line: string) => void): void {
  if (clear) config.clear();
  if (name === undefined) return;
  if (remove) config.delete(name);
  else if (value !== undefined) config.set(name, /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value);
  else print(`${name}=${shown(name, config.get(name) || '')}`);
}

/** The options `cfg.*`; answers whether any was given. */
export function runSettingsTools(config: Config, options: Options, print: (line: string) => void): boolean {
  const { 'cfg.set': set, 'cfg.del': del, 'cfg.get': get, 'cfg.list': list } = options;
  for (const item of set ?? []) {
    const [, key = item, value = ''] = /^([^=]*)=(.*)$/s.exec(item) ?? [];
    config.set(key, value);
  }
  for (const key of del ?? []) config.delete(key);
  if (get !== undefined) {
    const value = shown(get, atPath(config.all(), get));
    print(typeof value === 'string' ? value : inspect(value, { depth: null }));
  }
  if (list) for (const [key, value] of leaves(config.all())) print(`${key}=${shown(key, value)}`);
  return Boolean(set || del || get !== undefined || list);
}
