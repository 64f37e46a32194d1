import { expect, test } from 'vitest';
import { environmentName, readCommandLine, readOptions, UsageError } from '../options.ts';

const run = { development: true, serverAvailable: true };

test.each([
  ['md.start', 'VESK_MD__START'],
  ['disable-gpu', 'VESK_DISABLE_GPU'],
  ['userData', 'VESK_USER_DATA'],
  ['log.level.console', 'VESK_LOG__LEVEL__CONSOLE'],
])('the variable of %s is %s', (option, variable) => expect(environmentName(option)).toBe(variable));

test.each<[string, { stored?: object; env?: Record<string, string>; words?: string[] }, boolean]>([
  ['nothing', {}, true],
  ['the settings', { stored: { md: { start: false } } }, false],
  ['the settings as text, as the tools store it', { stored: { md: { start: 'false' } } }, false],
  ['the environment over the settings', { stored: { md: { start: false } }, env: { VESK_MD__START: 'true' } }, true],
  ['the typed word over the environment', { words: ['--md.start=false'], env: { VESK_MD__START: 'true' } }, false],
  ['a useless variable', { env: { VESK_MD__START: 'maybe' } }, true],
])('md.start by %s', (_, { stored = {}, env = {}, words = [] }, expected) => {
  const useless: string[] = [];
  const options = readOptions(readCommandLine(words).typed, env, stored as never, run, (where) => useless.push(where));
  expect(options['md.start']).toBe(expected);
  expect(useless).toEqual(env.VESK_MD__START === 'maybe' ? ['VESK_MD__START'] : []);
});

test('developer tools stay off in an installed program, whoever asks for them', () => {
  const { typed } = readCommandLine(['--devtools.show', '--devtools.enable']);
  const options = readOptions(typed, { VESK_DEVTOOLS__SHOW: 'true' }, {}, { ...run, development: false }, () => {});
  expect([options['devtools.show'], options['devtools.enable']]).toEqual([false, false]);
});

test('words are read in every form in which they are typed', () => {
  const { typed, links, config } = readCommandLine([
    'vesk:open?a=--x',
    '--cfg.set',
    'a.b=c=d',
    'e=1',
    '--force',
    '--md.start',
    'false',
    '--hostname=PC 1',
    '--log.level.file',
    'debug',
    '--cfg.set=f=2',
  ]);
  expect(typed).toEqual({
    'cfg.set': ['a.b=c=d', 'e=1', 'f=2'],
    force: true,
    'md.start': false,
    hostname: 'PC 1',
    'log.level.file': 'debug',
  });
  expect(links).toEqual(['vesk:open?a=--x']);
  expect(config).toBeUndefined();
  expect(readCommandLine(['config', 'support-disable', '1', '--remove']).config).toEqual({
    name: 'support-disable',
    value: '1',
    remove: true,
    clear: false,
  });
});

test.each([
  [['--md.stort'], /--md\.stort/],
  [['--constructor'], /--constructor/],
  [['-x'], /-x/],
  [['--log.level.file', 'loud'], /error, warn/],
  [['--userData'], /needs a value/],
  [['--userData', '--force'], /needs a value/],
  [['--md.start=yes please'], /true or false/],
  [['start'], /Unknown argument: start/],
  [['constructor'], /Unknown argument: constructor/],
  [['--clear'], /config/],
  [['config', 'win-size'], /doc\.path/],
  [['config'], /doc\.path/],
])('%j is refused in one sentence', (words, sentence) => {
  expect(() => readCommandLine(words)).toThrow(sentence);
  expect(() => readCommandLine(words)).toThrow(UsageError);
});
