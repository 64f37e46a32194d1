import { expect, test } from 'vitest';
import { openPatient, TestUser, until } from './program.ts';

interface PrintHost {
  readonly bus: { on(event: string, listener: (answer: unknown) => void): void; emit(event: string, payload: unknown, to: string): void };
}

test('a form is printed beside the entry, asks its questions in the main window, and is gone with its user', async () => {
  const user = await TestUser.create();
  const program = await user.start();
  const { page, browser } = program;
  try {
    await program.logIn();
    await page.waitForFunction(() => 'safeQuit' in window);
    const name = await openPatient(page, 'nov');
    await page.keyboard.type('kašeľ od rána');
    await page.keyboard.press('Alt+h');
    await page.keyboard.type('@tlac opis');
    await page.getByRole('option', { name: 'Opis' }).waitFor();
    await page.keyboard.press('Enter');
    const pages = () => browser.contexts().flatMap((context) => context.pages());
    const print = await until('the print window', () => pages().find((one) => one.url().endsWith('/print.html')));
    const text = await print.locator('.sheet').innerText();
    expect(text).toContain('kašeľ od rána');
    for (const word of name.split(' ')) expect(text).toContain(word);

    await print.evaluate(() => {
      const { bus } = (globalThis as unknown as { host: PrintHost }).host;
      bus.on('re:qvOpenQueryBuilder', (answer) => Object.assign(globalThis, { answer }));
      const config = { title: 'Dátum úhrady', filters: [{ id: 'dUhrada', label: 'Dátum', type: 'date' }] };
      bus.emit('qvOpenQueryBuilder', { requestId: 'q', config }, 'main');
    });
    const date = page.frameLocator('#query-builder').getByLabel('Dátum');
    await date.fill('5.12.26');
    await date.press('Enter');
    const answer = await until('the answer', () => print.evaluate(() => (globalThis as { answer?: unknown }).answer));
    expect(answer).toMatchObject({ requestId: 'q', data: { rules: { rules: [{ id: 'dUhrada', value: '2026-12-05' }] } } });

    await page.keyboard.press('Shift+Escape');
    await until('the login page', () => page.url().includes('dashboard'));
    await until('the end of the print window', () => print.isClosed());
  } finally {
    await user.leave(program);
  }
});
