import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { findInPage, findText } from '../../resources/navigation/find-in-page.ts';
import { show } from './page.tsx';

afterEach(() => CSS.highlights.clear());

const area = (html: string) => {
  const element = document.createElement('div');
  element.innerHTML = html;
  document.body.append(element);
  return element;
};

test.each([
  ['without accents and capitals', '<p>Zápal HRDLA</p>', 'zapal hrdla', ['Zápal HRDLA']],
  ['across formats, in each place', '<p>bolesť <b>hr</b>dla, hrdlo</p>', 'hrd', ['hrd', 'hrd']],
  ['not across cells or lines', '<table><td>1</td><td>2</td></table><p>1<br>2</p>', '12', []],
  ['not in what nobody sees', '<p hidden>kašeľ</p><span class="icon">kašeľ</span>', 'kasel', []],
  ['signs of a pattern are letters', '<p>CRP (5.2)</p>', '(5.', ['(5.']],
  ['not the empty text', '<p>a b</p>', ' ', []],
])('finds %s', (_case, html, typed, expected) => {
  const element = area(html);
  expect(findText(element, typed).map(String)).toEqual(expected);
  element.remove();
});

test('leads from one place to the next and back, and gives the caret back where it was', async () => {
  await show(
    <main style={{ height: 200, overflow: 'auto' }}>
      <input aria-label="Zhrnutie" />
      <p>hrdlo</p>
      <p style={{ marginTop: 1000 }}>hrdlo</p>
    </main>,
  );
  const field = page.getByLabelText('Zhrnutie');
  await field.click();
  findInPage();
  await userEvent.keyboard('hrdlo');
  const count = page.getByRole('status');
  await expect.element(count).toHaveTextContent('1/2');
  const scroller = document.querySelector('main') as HTMLElement;
  expect(scroller.scrollTop).toBe(0);
  await userEvent.keyboard('{Enter}');
  await expect.element(count).toHaveTextContent('2/2');
  expect(scroller.scrollTop).toBeGreaterThan(500);
  await userEvent.keyboard('{Enter}');
  await expect.element(count).toHaveTextContent('1/2');
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}');
  await expect.element(count).toHaveTextContent('2/2');
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveFocus();
  expect(CSS.highlights.size).toBe(0);
});
