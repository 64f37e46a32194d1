import { parseHTML } from 'linkedom';
import { expect, test } from 'vitest';
import type { Wrapped } from '../src/scrape/query.ts';
import { serialTable } from '../src/scrape/serial-table.ts';
import { simpleTable } from '../src/scrape/simple-table.ts';

const wrap = (...elements: readonly Element[]): Wrapped<Element> => ({
  find: (selector) => wrap(...elements.flatMap((element) => [...element.querySelectorAll(selector)])),
  each: (visit) => elements.forEach((element, index) => void visit(index, element)),
  html: () => elements[0]?.innerHTML,
  text: () => elements.map(({ textContent }) => textContent).join(''),
  attr: (name) => elements[0]?.getAttribute(name) ?? undefined,
});

test('tables of outside pages are read by rows, or cell after cell', () => {
  const { document } = parseHTML(
    '<table><tr><th>Test</th><td><b>Na</b> <a href="/1">1</a><a href="/2">2</a></td></tr><tr></tr><tr><td>K</td></tr></table>',
  );
  const table = wrap(document.querySelector('table') as Element);
  const rows = simpleTable(table, wrap).map((row) => row.map(({ cell, text, a }) => [cell.tagName, text, ...a]));
  expect(rows).toEqual([
    [
      ['TH', 'Test'],
      ['TD', 'Na 12', '/1', '/2'],
    ],
    [],
    [['TD', 'K']],
  ]);
  expect(serialTable(table, wrap).map(({ td, html }) => [td.tagName, html])).toEqual([
    ['TD', '<b>Na</b> <a href="/1">1</a><a href="/2">2</a>'],
    ['TD', 'K'],
  ]);
});
