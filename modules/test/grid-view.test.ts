import { mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { SheetToGrid } from '../grid-view/sheetToGrid.ts';

const folder = mkdtempSync(join(tmpdir(), 'vesk-sheets-'));
const grids = new SheetToGrid(() => {});

function workbook(name: string, sheets: Readonly<Record<string, readonly (readonly unknown[])[]>>, side?: object): string {
  const book = utils.book_new();
  for (const [label, rows] of Object.entries(sheets)) utils.book_append_sheet(book, utils.aoa_to_sheet(rows as unknown[][]), label);
  const file = join(folder, name);
  writeFileSync(file, write(book, { type: 'buffer', bookType: 'xlsx' }));
  if (side) writeFileSync(`${file}.def`, JSON.stringify(side));
  return file;
}

test('a sheet becomes rows under the names of its columns, of which no two are the same', async () => {
  const rows = [
    [],
    ['Dátum', 'Dátum', 'Počet'],
    [new Date(2026, 11, 31), 'x', 3, 'without a column'],
    [],
    [
      { t: 'e', v: 42 },
      { t: 'n', f: '1+1' },
    ],
  ];
  const file = workbook('a.xlsx', { Prvý: rows, Druhý: [['A'], [1], [2]] });
  const grid = await grids.convert(file);
  expect(grid?.data.schema).toEqual([{ name: 'Dátum' }, { name: 'Dátum (2)' }, { name: 'Počet' }]);
  expect(grid?.data.data[0]).toEqual({ Dátum: new Date(2026, 11, 31).toISOString(), 'Dátum (2)': 'x', Počet: 3 });
  expect(grid?.data.data[1]).toEqual({ Dátum: '#N/A', 'Dátum (2)': '' });
  expect(grid?.sheets.map(({ id, rowCount }) => [id, rowCount])).toEqual([['Prvý', 2], ['Druhý', 2]]); // biome-ignore format: a line
  expect(await grids.convert(file, 'Druhý')).toMatchObject({ currentSheet: 'Druhý', data: { data: [{ A: 1 }, { A: 2 }] } });
});

test('texts keep their zeros, in either code page; a changed file is read again', async () => {
  const file = join(folder, 'b.csv');
  writeFileSync(file, Buffer.from([...Buffer.from('RC;Meno\n0155121234;'), 0x8a, ...Buffer.from('imko\n')]));
  expect((await grids.convert(file))?.data.data).toEqual([{ RC: '0155121234', Meno: 'Šimko' }]);
  writeFileSync(file, 'RC;Meno\n1;Žiak\n');
  utimesSync(file, new Date(), new Date(Date.now() + 5000));
  expect((await grids.convert(file, 'whatever'))?.data.data).toEqual([{ RC: '1', Meno: 'Žiak' }]);
});

test('who may not see a sheet neither gets it nor hears of it', async () => {
  const side = { Tajný: { permission: { '#admin': 1 } }, Verejný: { label: 'Pre všetkých', rowCount: 1 }, Nikto: { permission: 'x' } };
  const file = workbook('c.xlsx', { Tajný: [['A'], [1]], Verejný: [['B'], [2]], Nikto: [['C']], Iný: [['D']] }, side);
  const nurse = { username: 'sestra', roles: ['sestra'] };
  expect(await grids.convert(file, undefined, nurse)).toMatchObject({
    currentSheet: 'Verejný',
    sheets: [{ id: 'Verejný', label: 'Pre všetkých' }],
  });
  await expect(grids.convert(file, 'Tajný', nurse)).rejects.toThrow('Permission denied');
  expect((await grids.convert(file, 'Tajný', { username: 'x', roles: ['admin'] }))?.data.data).toEqual([{ A: 1 }]);
  expect((await grids.getSheets(file)).map(({ id }) => id)).toEqual(['Tajný', 'Verejný', 'Nikto']);
});

test('what is no spreadsheet gives nothing', async () => {
  const file = join(folder, 'D.XLSX');
  writeFileSync(file, 'x');
  expect([await grids.convert(file), await grids.convert(join(folder, 'none.csv')), await grids.getSheets(file)]).toEqual([
    undefined,
    undefined,
    [],
  ]);
});
