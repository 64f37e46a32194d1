import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openConfig } from '../config.ts';
import { type ConfigCommand, type Options, readCommandLine } from '../options.ts';
import { runConfigCommand, runSettingsTools } from '../settings-tools.ts';

let folder: string;
const file = () => join(folder, 'config.json');
const onDisk = () => JSON.parse(readFileSync(file(), 'utf8'));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'config-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('dotted keys are nested records, written at once and for the owner only', () => {
  const config = openConfig(folder);
  config.set('pbx.type', 'viptel');
  config.set('pbx.kl', 21);
  config.set('doc', 'text');
  config.set('doc.path', '/data');
  expect(onDisk()).toEqual({ pbx: { type: 'viptel', kl: 21 }, doc: { path: '/data' } });
  expect(statSync(file()).mode & 0o777).toBe(0o600);
  config.delete('pbx.kl');
  config.delete('nothing.here');
  expect(openConfig(folder).all()).toEqual({ pbx: { type: 'viptel' }, doc: { path: '/data' }, nothing: {} });
  expect(config.get('doc.path.length')).toBeUndefined();
  expect(config.get('constructor')).toBeUndefined();
});

test.each(['{"a": 1', '[]', '', 'null'])('a damaged file (%j) is told and kept', (content) => {
  const config = openConfig(folder);
  writeFileSync(file(), content);
  expect(() => openConfig(folder)).toThrow(/poškodený/);
  expect(() => config.set('a', 2)).toThrow(/poškodený/);
  expect(() => config.clear()).toThrow(/poškodený/);
  expect(readFileSync(file(), 'utf8')).toBe(content);
});

/** What a launch with these words prints. */
function launch(...words: string[]): string[] {
  const printed: string[] = [];
  const { typed, config } = readCommandLine(words);
  if (config) runConfigCommand(openConfig(folder), config as ConfigCommand, (line) => printed.push(line));
  else expect(runSettingsTools(openConfig(folder), typed as unknown as Options, (line) => printed.push(line))).toBe(true);
  return printed;
}

test('the settings tools set, delete and print', () => {
  expect(launch('--cfg.set', 'a.b=c=d', 'list.x=1', 'secretKey=abc', 'empty=')).toEqual([]);
  expect(onDisk()).toEqual({ a: { b: 'c=d' }, list: { x: '1' }, secretKey: 'abc', empty: '' });
  expect(launch('--cfg.del', 'list', '--cfg.list')).toEqual(['a.b=c=d', 'secretKey=(set)', 'empty=']);
  expect(launch('--cfg.get', 'a')).toEqual(["{ b: 'c=d' }"]);
  expect(launch('--cfg.get', 'secretKey')).toEqual(['(set)']);
  openConfig(folder).set('l', [{ m: 1 }, 2]);
  expect(launch('--cfg.list')).toContain('l.0.m=1');
});

test('the command "config" reads, sets and deletes one setting', () => {
  expect(launch('config', 'doc.path')).toEqual(['doc.path=']);
  expect(launch('config', 'support-disable', '1')).toEqual([]);
  expect(onDisk()).toEqual({ 'support-disable': 1 });
  expect(launch('config', 'support-disable')).toEqual(['support-disable=1']);
  expect(launch('config', 'support-disable', '2', '--remove')).toEqual([]);
  expect(onDisk()).toEqual({});
  launch('config', 'secretKey', 'abc');
  expect(launch('config', 'secretKey')).toEqual(['secretKey=(set)']);
  launch('config', '--clear');
  expect(onDisk()).toEqual({});
});
