import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, test } from 'vitest';
import { type Display, startXvfb } from '../modules/test/xvfb.ts';
import { type Launch, mainMenu, TestUser, until } from './program.ts';

// What tests attach to the browser changes it: workers that the program forgot to wake run, and windows always have the focus.
// Here nothing is attached while the doctor works, as with every user.

let display: Display;
let user: TestUser;
let launch: Launch | undefined;
afterEach(async () => {
  try {
    launch?.process.kill();
    await launch?.exited;
    await user.leave();
  } finally {
    await display.close();
  }
});

/** The next start of the program leads straight to the page, as for a doctor who stays logged in. */
async function stayLoggedIn(): Promise<void> {
  const program = await user.start();
  await program.logIn('Prihlásiť trvalo');
  await mainMenu(program.page).waitFor();
  await program.stop();
  const settings = JSON.parse(user.readSettings('print-config')['login-dashboard']);
  user.writeSettings('print-config', { 'login-dashboard': JSON.stringify({ ...settings, defaultServer: 1 }) });
}

/** Presses keys one after the other, and holds Alt for those behind "alt:". */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    const [, letters] = /^alt:(.+)/.exec(key) ?? [];
    if (letters) await display.run('xdotool', 'keydown', 'alt', ...[...letters].flatMap((letter) => ['key', letter]), 'keyup', 'alt');
    else await display.run('xdotool', 'key', key);
  }
}

const title = () => display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '');

test('an entry of the past can be read and copied in the program as it is started by its users', { timeout: 300_000 }, async () => {
  display = await startXvfb();
  user = await TestUser.create();
  await stayLoggedIn();
  Object.assign(user.env, { DISPLAY: display.name, VESK_HEADLESS: '', VESK_BROWSER_ARGUMENTS: '' });

  launch = user.launch();
  await until('the first page', async () => (await title()).startsWith('Čakáreň'), 60);
  const call = await user.otherWorkstation();
  const { user: account } = await call('hello');
  const { id: patientId } = await call('patients', { code: '1', lastName: 'Dávna' });
  const words = 'Kašle už tretí deň';
  const text = { id: 1, order: 0, props: { type: 't' }, value: { t: { value: words, props: {} } } };
  const entry = { patientId, type: 'examination', state: 1, time: new Date().toISOString(), ownerId: account.ci, summary: 'kontrola' };
  const { id: past } = await call('hrs', { ...entry, data: { t: [text] } });

  // Only the user sees when the page is ready. Here each try leaves it more time.
  const openPatient = async () => {
    await press('alt+h');
    await display.run('xdotool', 'type', 'davna');
    await press('Return');
    return until('the patient', async () => (await title()).startsWith('Pacient'), 10).catch(() => false);
  };
  await until('the patient', openPatient, 60);
  // The whole page with its opened entries goes into the entry of today, and so to the server.
  const isCopied = async () => {
    const entries: { id: string }[] = await call(`patients/${patientId}/hrs`);
    return entries.some(({ id, ...content }) => id !== past && JSON.stringify(content).includes(words));
  };
  let patience = 500;
  const copyHistory = async () => {
    patience *= 2;
    await press('alt:kh', 'ctrl+KP_Add');
    await pause(patience);
    await press('ctrl+a', 'ctrl+c', 'alt:kr');
    await pause(patience);
    await press('ctrl+shift+v');
    return until('the copy', isCopied, 15).catch(() => false);
  };
  await until('the text of the past entry in a copy of the page', copyHistory, 90);
});
