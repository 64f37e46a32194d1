import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import { type Display, startXvfb } from '../xvfb.ts';
import { fakePrograms, installed } from './programs.ts';

const PROGRAM = { name: 'Vesk', command: ['vesk'] };
const QUESTION = { title: 'Ukončiť', text: 'Skutočne chcete <ukončiť> C:\\new?', buttons: ['Áno', 'Nie', 'Ne_viem'], cancel: 1 };

describe.skipIf(!installed('zenity', 'Xvfb', 'openbox', 'xdotool'))('dialogs on a real display', () => {
  let display: Display;
  beforeEach(async () => {
    display = await startXvfb();
  });
  afterEach(() => display.close());

  test('each button and closing answer their own', async () => {
    const environment = { ...process.env, DISPLAY: display.name };
    const { dialogs } = createDesktop({ ...PROGRAM, environment });
    /** A window that has only just appeared loses keys and clicks, so they are repeated until the dialog is answered. */
    const answerBy = async <T>(answer: Promise<T>, title: string, ...action: string[]): Promise<T> => {
      while ((await Promise.race([answer, wait(300)])) === undefined)
        await display.run('xdotool', 'search', '--onlyvisible', '--name', title, 'windowfocus', '--sync', ...action).catch(() => {});
      return answer;
    };
    // Sent to the window itself, a key that closes it would stay pressed.
    const key = ['key', '--window', '0'];
    expect(await answerBy(dialogs.message(QUESTION), QUESTION.title, ...key, 'Return')).toBe(0);
    expect(await answerBy(dialogs.message(QUESTION), QUESTION.title, ...key, 'Escape')).toBe(1);
    const onTheLeft = ['mousemove', '--window', '%1', '50', '97', 'click', '--window', '0', '1'];
    expect(await answerBy(dialogs.message(QUESTION), QUESTION.title, ...onTheLeft)).toBe(2);
    const save = dialogs.save({ title: 'Uložiť', startAt: '/tmp/žiadanka 1.pdf' });
    expect(await answerBy(save, 'Uložiť', ...key, 'Return')).toBe('/tmp/žiadanka 1.pdf');
  }, 180_000);
});

test('a dialog that can’t be shown is an error, not an answer', async () => {
  const withPath = (PATH: string) => createDesktop({ ...PROGRAM, platform: 'linux', environment: { PATH } }).dialogs;
  await expect(withPath('/nowhere').message(QUESTION)).rejects.toThrow('nainštalujte program zenity');
  if (installed('zenity')) await expect(withPath(process.env.PATH ?? '').open({ title: '', what: 'file' })).rejects.toThrow('display');
});

test('closing a box without a word about it never agrees', async () => {
  const { run } = fakePrograms({ code: 1 });
  const { dialogs } = createDesktop({ ...PROGRAM, platform: 'linux', environment: {}, run });
  expect(await dialogs.message({ title: '', text: '', buttons: ['Áno', 'Nie'] })).toBe(1);
});

describe('dialogs that a test answers', () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'dialogs-'));
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  test('stay open until their answer is there', async () => {
    const { dialogs } = createDesktop({ ...PROGRAM, environment: { VESK_DIALOGS: folder } });
    const shown = (number: number) => vi.waitFor(() => JSON.parse(readFileSync(join(folder, `${number}.json`), 'utf8')));
    const answer = (number: number, value: unknown) => writeFileSync(join(folder, `${number}.answer`), JSON.stringify(value));

    const first = dialogs.message(QUESTION);
    expect(await shown(1)).toEqual({ dialog: 'message', ...QUESTION });
    const second = dialogs.open({ title: 'Otvoriť', what: 'file' });
    await shown(2);
    answer(2, '/a b');
    expect(await second).toEqual(['/a b']);
    answer(1, 'Ne_viem');
    expect(await first).toBe(2);

    answer(3, null);
    expect(await dialogs.message(QUESTION)).toBe(1);
    answer(4, 'Možno');
    await expect(dialogs.message(QUESTION)).rejects.toThrow('Áno, Nie, Ne_viem');
  });
});

test('on other systems the request travels apart from the commands', async () => {
  const answer = (value: unknown) => ({ output: Buffer.from(JSON.stringify({ answer: value })).toString('base64') });
  const windows = fakePrograms(answer(2), answer(['C:\\a.pdf']), answer(null));
  const { dialogs } = createDesktop({ ...PROGRAM, platform: 'win32', environment: { SystemRoot: 'D:\\Windows' }, run: windows.run });
  expect(await dialogs.message(QUESTION)).toBe(2);
  const filters = [{ name: 'Obrázky', extensions: ['png', 'jpg'] }];
  expect(await dialogs.open({ title: "'; Remove-Item", what: 'file', filters })).toEqual(['C:\\a.pdf']);
  expect(await dialogs.save({ title: 'Uložiť', startAt: 'C:\\docs\\a.pdf' })).toBeNull();
  expect(windows.calls.map(({ file }) => file)).toEqual(Array(3).fill('D:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'));
  expect(windows.calls.map(({ environment }) => JSON.parse(environment.VESK_REQUEST ?? ''))).toEqual([
    QUESTION,
    { title: "'; Remove-Item", what: 'file', folder: '', filter: 'Obrázky|*.png;*.jpg' },
    { title: 'Uložiť', folder: 'C:\\docs', file: 'a.pdf', filter: '' },
  ]);
  expect(
    windows.calls.some(({ args }) =>
      Buffer.from(args.at(-1) ?? '', 'base64')
        .toString('utf16le')
        .includes('Remove-Item'),
    ),
  ).toBe(false);

  const mac = fakePrograms({ output: '2\n' }, { output: 'null\n' }, { output: '["/a"]\n' });
  const onMac = createDesktop({ ...PROGRAM, platform: 'darwin', environment: {}, run: mac.run }).dialogs;
  expect(await onMac.message(QUESTION)).toBe(2);
  expect(await onMac.message(QUESTION)).toBe(QUESTION.cancel);
  expect(await onMac.open({ title: 'Otvoriť', what: 'folder' })).toEqual(['/a']);
  expect(mac.calls[0]).toMatchObject({
    file: '/usr/bin/osascript',
    args: ['-l', 'JavaScript', '-e', expect.any(String), 'message', expect.any(String)],
  });
  expect(JSON.parse(mac.calls[0]?.args.at(-1) ?? '')).toEqual(QUESTION);
});

test.each([
  [['Ok'], { code: 0 }, 0, ['--msgbox', 'a\\\\b', '--ok-label', 'Ok']],
  [['Áno', 'Nie'], { code: 1 }, 1, ['--yesno', 'a\\\\b', '--yes-label', 'Áno', '--no-label', 'Nie']],
  [['Áno', 'Iné', 'Nie'], { code: 1 }, 1, ['--yesnocancel', 'a\\\\b', '--yes-label', 'Áno', '--no-label', 'Iné', '--cancel-label', 'Nie']],
  [['1', '2', '3', '4'], { output: '2\n' }, 2, ['--menu', 'a\\\\b', '0', '1', '1', '2', '2', '3', '3', '4']],
])('KDE’s program shows the buttons %j', async (buttons, end, chosen, args) => {
  const { calls, run } = fakePrograms(end);
  const { dialogs } = createDesktop({ ...PROGRAM, platform: 'linux', environment: { XDG_CURRENT_DESKTOP: 'KDE' }, run });
  expect(await dialogs.message({ title: 'T', text: 'a\\b', buttons })).toBe(chosen);
  expect(calls).toMatchObject([{ file: 'kdialog', args: ['--title', 'T', ...args] }]);
});
