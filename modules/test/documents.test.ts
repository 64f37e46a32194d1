import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Config } from '../config.ts';
import { cleanFileName, type Handler, initDocuments } from '../documents.ts';
import type { Desktop, Shell } from '../shell/types.ts';
import { fakeShell } from './fake-shell.ts';

let base: string;
let page: ReturnType<typeof fakeShell>;
let handler: Handler | undefined;
const message = vi.fn(async () => 0);
const desktop = { dialogs: { message }, reveal: vi.fn(), openPath: vi.fn() };

const folder = () => join(base, 'docs', '4711');
const names = () => readdirSync(folder()).sort();
/** Puts files into the patient's folder, beforehand. */
const put = (...files: string[]) => {
  for (const file of files) {
    mkdirSync(dirname(join(folder(), file)), { recursive: true });
    writeFileSync(join(folder(), file), `old ${file}`);
  }
};
const source = (name: string, text = 'new') => {
  writeFileSync(join(base, name), text);
  return join(base, name);
};
const upload = (request: object) => page.call('documents-upload', { code: '4711', patientId: 'p1', type: 1, data: [], ...request });

function start(root: string | undefined) {
  vi.stubEnv('VESK_DOCUMENTS_PATH', root);
  page = fakeShell();
  const download = async (_window: unknown, url: string, into: string, name: string) => {
    if (url.endsWith('missing.pdf')) throw new Error('404');
    writeFileSync(join(into, name), `from ${url}`);
    return join(into, name);
  };
  handler = initDocuments({
    shell: { ...page.shell, download } as unknown as Shell,
    desktop: desktop as unknown as Desktop,
    config: { get: () => undefined } as unknown as Config,
    log: vi.fn(),
  });
}

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'documents-'));
  start(join(base, 'docs'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.clearAllMocks();
  rmSync(base, { recursive: true, force: true });
});

test('the same file three times: three documents, numbered, none replaced', async () => {
  for (const text of ['1', '2', '3']) await upload({ data: [source('scan.pdf', text)] });
  expect(names()).toEqual(['__id', 'scan#002.pdf', 'scan#003.pdf', 'scan.pdf']);
  expect(['scan.pdf', 'scan#002.pdf', 'scan#003.pdf'].map((name) => readFileSync(join(folder(), name), 'utf8'))).toEqual(['1', '2', '3']);
  expect(page.sent.at(-1)).toEqual({
    channel: 're:documents-upload',
    payload: { code: '4711', data: { count: 3, lastFile: expect.any(Date) } },
  });
  expect(message).not.toHaveBeenCalled();
});

test('who gets another number, or is merged, has his documents there, and the next one with the former number has none of them', async () => {
  await upload({ data: [source('scan.pdf')] });
  const follow = (patientId: string, more = {}) => page.call('documents-follow', { former: '4711', code: '4712', patientId, ...more });
  await follow('another');
  expect(names()).toEqual(['__id', 'scan.pdf']);
  await follow('p1');
  expect([existsSync(folder()), readdirSync(join(base, 'docs', '4712')).sort()]).toEqual([false, ['__id', 'scan.pdf']]);
  await upload({ data: [source('scan.pdf')] });
  await follow('p2', { formerId: 'p1' });
  expect(readdirSync(join(base, 'docs', '4712')).sort()).toEqual(['__id', 'scan#002.pdf', 'scan.pdf']);
  // His other record stays, and goes by this code from now on.
  await follow('p3', { former: '4712', formerId: 'p1' });
  expect(readdirSync(join(base, 'docs', '4712')).sort()).toEqual(['__id', 'scan#002.pdf', 'scan.pdf']);
  expect(readFileSync(join(base, 'docs', '4712', '__id'), 'utf8')).toBe('p3');
});

test.each([
  ['scan.pdf', ['scan.pdf', 'scan#005.pdf'], 'scan#006.pdf'],
  ['scan.pdf', ['scan#002.pdf'], 'scan.pdf'],
  ['scan#005.pdf', ['scan#005.pdf', 'scan#007.pdf'], 'scan#008.pdf'],
  ['report (1).pdf', ['report (1).pdf', 'report (1)#002.pdf', 'report 1#009.pdf'], 'report (1)#003.pdf'],
  ['README', ['README', 'README#002', 'README#0011'], 'README#003'],
  ['.notes', ['.notes'], '.notes#002'],
  ['scan.tar.gz', ['scan.tar.gz'], 'scan.tar#002.gz'],
  ['a.pdf', ['a.pdf', 'a#999.pdf'], 'a#1000.pdf'],
])('%s beside %j is stored as %s', async (name, there, expected) => {
  put(...there);
  expect(await handler?.getPatientFileDest('4711', 'p1', `/tmp/${name}`)).toBe(join(folder(), expected));
});

test('a moved file keeps its time and leaves its old place; one that fails stays there and doesn’t stop the next', async () => {
  put('x.pdf', 'x#999.pdf', 'x#1000.pdf');
  const [first, last] = [source('x.pdf'), source('y.pdf')];
  utimesSync(last, 1000, 1000);
  await upload({ move: true, data: [first, join(base, 'nothing'), last] });
  expect([first, last].map(existsSync)).toEqual([true, false]);
  expect(statSync(join(folder(), 'y.pdf')).mtimeMs).toBe(1_000_000);
  expect(readFileSync(join(folder(), 'x#1000.pdf'), 'utf8')).toBe('old x#1000.pdf');
  expect(message).toHaveBeenCalledExactlyOnceWith({
    title: 'Kopírovanie súborov pacienta',
    text: expect.stringMatching(`^Chyby: ${first} do ${folder()}/x#1000.pdf: EEXIST.*; ${base}/nothing do ${folder()}/nothing: ENOENT`),
    buttons: ['Ok'],
  });
});

test('addresses are downloaded one by one, each failure is named', async () => {
  put('b.pdf');
  await upload({ type: 2, data: ['b.pdf', 'http://x/list/', 'http://x/missing.pdf', 'http://x/a/b.pdf?c=1'] });
  expect(readFileSync(join(folder(), 'b#002.pdf'), 'utf8')).toBe('from http://x/a/b.pdf?c=1');
  expect(message.mock.calls).toEqual([
    [
      expect.objectContaining({
        text: `Chyby: neplatné URL: b.pdf; neznámy názov súboru z URL: http://x/list/; http://x/missing.pdf do ${folder()}/missing.pdf: 404`,
      }),
    ],
  ]);
  expect(names()).toEqual(['__id', 'b#002.pdf', 'b.pdf']);
});

test('files whose place the browser does not tell are not taken in silence', async () => {
  Object.assign(page.window, { filePaths: () => Promise.reject(new Error('the page crashed')) });
  await upload({ dropped: true });
  expect(message).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ text: 'Chyby: the page crashed' }));
  expect(page.sent.at(-1)).toMatchObject({ channel: 're:documents-upload', payload: { code: '4711' } });
});

test('a patient whose folder can not be made: the user is told, and the page gets its answer', async () => {
  writeFileSync(join(base, 'docs', '4711'), 'a file in its place');
  await upload({ data: [source('x.pdf')] });
  expect(message).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ text: expect.stringMatching(/^Chyby: EEXIST/) }));
  expect(page.sent.at(-1)).toMatchObject({ channel: 're:documents-upload', payload: { code: '4711' } });
  await expect(page.call('documents-open-folder', { code: '4711', patientId: 'p1' })).rejects.toThrow();
  expect(message).toHaveBeenLastCalledWith(expect.objectContaining({ title: 'Priečinok sa nepodarilo otvoriť' }));
});

test('a folder tells of all files in it but its mark, which keeps the first patient', async () => {
  expect(await page.call('documents-get-info', { code: '4711' })).toEqual({ count: 0 });
  await upload({ type: 3, data: ['x'] });
  expect(page.sent.at(-1)?.payload).toEqual({ code: '4711', data: { count: 0, lastFile: null } });
  await upload({ patientId: 'p2' });
  expect(readFileSync(join(folder(), '__id'), 'utf8')).toBe('p1');

  put('sub/old.pdf', 'sub/__id');
  await page.call('documents-refresh', { code: '4711' });
  expect(page.sent.at(-1)).toEqual({
    channel: 're:documents-refresh',
    payload: { code: '4711', data: { count: 1, lastFile: expect.any(Date) } },
  });
  await page.call('documents-open-folder', { code: '4711' });
  expect(desktop.reveal).toHaveBeenCalledWith(join(folder(), 'sub/old.pdf'));
  await page.call('documents-open-folder', { code: '4712', patientId: 'p3' });
  expect(desktop.openPath).toHaveBeenCalledWith(join(base, 'docs', '4712'));
});

test.each(['', '.', '..', '../other', 'a/b', undefined])('the code %j names no folder', async (code) => {
  await upload({ code, data: [source('a.pdf')] });
  await page.call('documents-open-folder', { code });
  expect(page.sent).toEqual([]);
  expect(await page.call('documents-copy-path', { code })).toBeNull();
  await expect(handler?.uploadData(code as string, 'p1', 'a', new Uint8Array())).rejects.toThrow();
  expect(readdirSync(join(base, 'docs'))).toEqual([]);
  expect(readdirSync(base).sort()).toEqual(['a.pdf', 'docs']);
});

test('the name of a print can’t lead out of the folder', async () => {
  const path = await handler?.uploadData('4711', 'p1', '../../Recept 1/2.pdf', Buffer.from('%PDF'));
  expect(path).toBe(join(folder(), '.._.._Recept 1_2.pdf'));
  expect(readFileSync(path ?? '', 'utf8')).toBe('%PDF');
  expect(cleanFileName('Správa: 1/2 "x"\\?.pdf', true)).toBe('Správa_ 1_2 _x___.pdf');
});

test('the path for the clipboard carries the date of UTC', async () => {
  vi.useFakeTimers({ now: new Date('2025-12-23T00:30:00+01:00'), toFake: ['Date'] });
  const evaluate = vi.fn(async () => true);
  Object.assign(page.window, { evaluate });
  expect(await page.call('documents-copy-path', { code: '4711', patientId: 'p1', unique: true })).toBe(`${folder()}/251222-`);
  expect(await page.call('documents-copy-path', { code: '4711', patientId: 'p1', unique: false })).toBe(`${folder()}/`);
  expect(evaluate).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

test.each([undefined, 'relative/path'])('without a usable root (%s) nothing is stored, and an upload says so', async (root) => {
  start(root);
  expect(handler).toBeUndefined();
  expect(await page.call('documents-is-active')).toBe(false);
  expect(await page.call('documents-copy-path', { code: '4711' })).toBeNull();
  await upload({ data: [source('a.pdf')] });
  expect(message).toHaveBeenCalledWith({
    title: 'Informácia',
    text: 'Funkcionalita ukladania súborov pacientov nie je aktívna.',
    buttons: ['Ok'],
  });
  expect(page.sent).toEqual([]);
});
