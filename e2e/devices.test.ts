import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { entryOf, openPatient, type Program, TestUser, until } from './program.ts';

let user: TestUser;
let program: Program | undefined;
afterEach(() => user.leave(program));

/** Stands for a vendor's program: it examines until the test lets it end, and tells whom it has examined. */
const ECG = `#!${process.execPath}
const { existsSync, readFileSync, writeFileSync } = require('node:fs');
const drive = process.env.VESK_DEVICES_DRIVE;
const wait = setInterval(() => {
  if (!existsSync(drive + '/end')) return;
  clearInterval(wait);
  const [, name] = /3101(.*)/.exec(readFileSync(drive + '/gdt/BTLCEDV1.GDT', 'utf8'));
  console.error('a warning');
  writeFileSync(drive + '/gdt/EDV1BTLC.GDT', '0008402EKG01\\r\\n0006220QRS: 90ms\\r\\n0006227Meraný <i>' + name.trim() + '\\r\\n');
}, 50);`;

async function logIn(started: Program): Promise<Page> {
  await started.logIn();
  await started.page.waitForFunction(() => 'safeQuit' in window);
  return started.page;
}

test('an ECG comes into the entry of the patient who was examined, though another is open and the program was started again', async () => {
  user = await TestUser.create();
  const drive = join(user.folder, 'c');
  user.env.VESK_DEVICES_DRIVE = drive;
  const plugin = join(drive, 'Program Files (x86)/BTL/Plugins/MewGdtPlugin');
  mkdirSync(plugin, { recursive: true });
  writeFileSync(join(plugin, 'GdtPlugin.exe'), ECG, { mode: 0o755 });
  const result = join(drive, 'gdt/EDV1BTLC.GDT');

  program = await user.start();
  let page = await logIn(program);
  const patient = await openPatient(page, 'nov');
  await page.keyboard.press('Control+Shift+Z');
  await page.getByRole('option', { name: 'BTL CardioPoint' }).first().waitFor();
  await page.keyboard.type(' _cardioPoint');
  await until('the device alone', async () => (await page.getByRole('option').count()) === 1);
  await page.keyboard.press('Enter');
  await until('the request', () => existsSync(join(drive, 'gdt/BTLCEDV1.GDT')));

  await openPatient(page, 'hor');
  await page.keyboard.type('bez nálezu');
  writeFileSync(join(drive, 'end'), '');
  await page.getByText('Výsledok merania patrí pacientovi').first().waitFor();
  expect([await entryOf(page), existsSync(result)]).toEqual(['bez nálezu', true]);

  await program.stop();
  program = await user.start();
  page = await logIn(program);
  expect(await openPatient(page, 'nov')).toBe(patient);
  await until('the result', async () => (await entryOf(page)).includes(`Meraný <i>${patient.split(' ').at(-1)}`));
  await until('an empty folder', () => !existsSync(result));
}, 180_000);
