import { htmlStringify, treeCtrl } from 'shared/html-stringify';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';

test('a click hides what a record holds, another shows it again', async () => {
  document.body.innerHTML = htmlStringify({ patient: { address: { city: 'Nitra' }, codes: [1, 2] }, note: 'x' });
  treeCtrl(document.body);
  const start = document.querySelector('[start]') as HTMLElement;
  const city = () => document.querySelector('._dive')?.checkVisibility();
  await userEvent.click(start);
  await expect.poll(city).toBe(false);
  expect(start.classList.contains('collapsed')).toBe(true);
  expect(document.body.textContent).toContain('note');
  await userEvent.click(start);
  await expect.poll(city).toBe(true);
});
