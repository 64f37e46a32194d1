import { execFileSync } from 'node:child_process';
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { openConfig } from '../../config.ts';
import type { Host } from '../../host.ts';
import { registerPrinting } from '../../print-window.ts';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import type { Desktop, ShellWindow } from '../../shell/types.ts';
import { startShell, type TestShell, until } from '../shell/fixture.ts';
import { type Display, SMALL, startXvfb } from '../xvfb.ts';
import { hasCups, startCups } from './cups.ts';

const visit = (day: number, text: string) => ({
  time: `2026-03-0${day}T08:00:00.000Z`,
  data: { s: [{ id: 1, order: 0, props: { type: 's' }, value: { s: { value: text, props: {} } } }] },
  lekar: { name: 'MUDr. Brezová' },
});

interface Card {
  readonly posTop: number;
  readonly lastFromTime: string;
}

describe.skipIf(!hasCups)('the paper card', () => {
  let cups: Awaited<ReturnType<typeof startCups>>;
  let display: Display;
  let running: TestShell;
  let main: ShellWindow;
  let logOut: () => void;
  let desktop: Desktop;
  const folder = mkdtempSync(join(tmpdir(), 'card-'));

  beforeAll(async () => {
    [cups, display] = await Promise.all([startCups(), startXvfb(SMALL)]);
    cpSync('dist/reports', join(folder, 'data/reports'), { recursive: true });
    writeFileSync(join(folder, 'main.html'), '<!doctype html><title>Karta</title>');
    running = await startShell({}, { display: display.name, pages: folder });
    const { shell } = running;
    desktop = createDesktop({ name: 'Vesk', command: [], environment: cups.environment });
    const host = {
      ...{ shell, desktop, config: openConfig(folder) },
      ...{ log: vi.fn(), applicationFolder: folder, options: { 'devtools.enable': false, hostname: 'pc' }, versionInfo: 'VeskUI' },
      mainWindow: Promise.resolve({ onLogout: (handler: () => void) => (logOut = handler) }),
    } as unknown as Host;
    registerPrinting(host, undefined);
    main = await shell.open({ name: 'main', hostAccess: true }, shell.pageUrl('main.html'));
    await main.evaluate(`void (globalThis.told = [], host.bus.on('qvMsgPrint2Ui', (message) => told.push(message)))`);
  }, 180_000);
  afterAll(async () => {
    vi.unstubAllEnvs();
    await running?.stop();
    await Promise.all([cups?.stop(), display?.close()]);
    rmSync(folder, { recursive: true });
  });

  async function open(data: object): Promise<ShellWindow> {
    const given = { p: { code: '7', lastName: 'Malá', firstName: 'Eva', rc: '555101/1234' }, fontSize: 10, autoprint: 'x', ...data };
    const qvprint = { src: 'zaznam-vysetrenia', printTitle: 'Karta', data: given, printerProfile: { y: 10 } };
    const request = { name: 'print', title: 'Tlač', qvprint, autoPrint: true };
    const name = await main.evaluate<string>(`host.sendSync('qvOpenPrintWindow', ${JSON.stringify(request)})`);
    return running.shell.window(name) as ShellWindow;
  }

  /** Prints as the settings say, and answers what is to be kept about the card. */
  async function print(data: object): Promise<Card | undefined> {
    const printed = cups.jobs.length;
    const window = await open(data);
    await until(() => expect([window.closed, cups.jobs.length]).toEqual([true, printed + 1]));
    const [message] = await main.evaluate<{ action: string; payload: { patientCode: string; data: never } }[]>('told.splice(0)');
    if (message) expect(message).toMatchObject({ action: 'SAGA_PATIENT_INFO_UPDATE', payload: { patientCode: '7' } });
    return (message?.payload.data as { print: Record<string, Card> } | undefined)?.print['zaznam-vysetrenia'];
  }

  /** Where a text stands the last time on the paper that was printed last, in mm from its top. */
  function placeOf(text: string): { readonly top: number; readonly bottom: number } {
    writeFileSync(join(folder, 'read.pdf'), cups.jobs.at(-1) as Buffer);
    const words = execFileSync('pdftotext', ['-bbox', join(folder, 'read.pdf'), '-'], { encoding: 'utf8' });
    const found = [...words.matchAll(new RegExp(`yMin="([\\d.]+)" xMax="[\\d.]+" yMax="([\\d.]+)">${text}<`, 'g'))];
    const [, top, bottom] = found.at(-1) ?? [];
    const mm = (points: string | undefined) => (Number(points) * 25.4) / 72;
    return { top: mm(top), bottom: mm(bottom) };
  }

  test('the next print begins below the last line of this one, and a span of its own leaves no mark', async () => {
    const first = await print({ posTop: 0, lastTime: '2026-03-02T08:00:01.000Z', sessions: [visit(1, 'Horúčka'), visit(2, 'Kašeľ')] });
    expect(first?.lastFromTime).toBe('2026-03-02T08:00:01.000Z');
    const end = placeOf('Brezová').bottom;

    const second = await print({ ...first, lastTime: '2026-03-03T08:00:01.000Z', sessions: [visit(3, 'Zdravá')] });
    expect(placeOf('Zdravá').top).toBeGreaterThan(end);
    expect(placeOf('Zdravá').top - end).toBeLessThan(10);
    expect(second?.posTop).toBeGreaterThan(first?.posTop ?? 0);

    expect(await print({ posTop: 50, toTime: '2026-03-02T08:00:00.000Z', sessions: [visit(1, 'Horúčka')] })).toBeUndefined();
  }, 180_000);

  test('what the patient gets with it comes out too, however soon the next print comes', async () => {
    const before = cups.jobs.length;
    const forPatient = { prePacienta: 's-hlavickou', addSuhlas: 1, vzor: 'Súhlasím' };
    const first = await open({ ...forPatient, posTop: 0, sessions: [visit(1, 'Horúčka')] });
    await until(() => expect(cups.jobs).toHaveLength(before + 1));
    await until(() => expect(running.shell.windows().some(({ name }) => name.startsWith('pdf-maker'))).toBe(true));
    const second = await open({ posTop: 0, sessions: [visit(2, 'Kašeľ')] });
    await until(() => expect([first.closed, second.closed, cups.jobs.length]).toEqual([true, true, before + 4]));
  }, 180_000);

  test('where no folder of this computer keeps documents, the page gets the PDF for the patient', async () => {
    await main.evaluate(`globalThis.files = []; void host.on('e2ui', (message) => files.push(message))`);
    const qvprint = { src: 'nalez', printTitle: 'Nález', data: { p: { code: '7', lastName: 'Malá' } } };
    const info = { code: '7', ids: ['p7'], nameDetail: 'Malá-1955' };
    const request = { name: 'nalez', title: 'Tlač', printTitle: 'Nález', qvprint, info, runMenu: 'PDF &do pacienta' };
    await main.evaluate(`host.sendSync('qvOpenPrintWindow', ${JSON.stringify(request)})`);
    await until(async () => expect(await main.evaluate('files.length')).toBe(1));
    const file = { code: '7', patientId: 'p7', fileName: 'Malá-1955-Nález.pdf', openFile: true };
    expect(await main.evaluate('files[0]')).toMatchObject({
      type: 'patient-add-file',
      payload: { ...file, data: expect.stringMatching(/^%PDF/) },
    });
    await running.shell.window('nalez')?.close();
  }, 180_000);

  test('who logs out before the card is printed learns that its end is not kept', async () => {
    const told: unknown[] = [];
    const stop = running.shell.handle('ui-show-message', (message) => void told.push(message));
    const before = cups.jobs.length;
    const { printPdf } = desktop.printers;
    vi.spyOn(desktop.printers, 'printPdf').mockImplementationOnce(async (...job) => {
      await pause(1500); // he is gone by then
      return printPdf(...job);
    });
    const window = await open({ posTop: 0, sessions: [visit(1, 'Horúčka')] });
    logOut();
    await until(() => expect([window.closed, cups.jobs.length]).toEqual([true, before + 1]));
    expect(told).toEqual([expect.objectContaining({ title: 'Tlač do zdravotnej karty' })]);
    stop();
  }, 180_000);
});
