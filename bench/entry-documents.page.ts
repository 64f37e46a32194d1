import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import { cleanHtml } from 'zavuvavez/clean-html';
import { dekurzToJSON, JSONToDekurz } from 'zavuvavez/data';
import { parseMarkup } from 'zavuvavez/markup';
import { makeSections } from '../zavuvavez/test/thin-catalogue.ts';
import { undisturbed } from './timing.ts';

export type Times = Readonly<Record<'toHtml' | 'toJson' | 'cleanOwn' | 'cleanForeign' | 'join' | 'parse' | 'scan', number>>;

const field = (value: string, props = {}) => ({ value, props });
const line = 'Pacient udáva bolesť hlavy, teplotu 38,5&nbsp;°C &lt; 3 dni; <b>bez alergií</b>.<br>';
const drug = { id: 12345, idClassid: 'liek', idAtc: 'N02BE01', propCena: 1.5, propValue_po: 'AGG' };
const schedule = { propType: 'daily', propParts_0: 1, propParts_1: 0, propParts_2: 1 };

const text = (order: number): DekurzSectionRecord => ({ id: order + 1, order, props: { type: 's' }, value: { s: field(line.repeat(45)) } });
const prescription = (order: number): DekurzSectionRecord => ({
  id: order + 1,
  order,
  tid: order + 1,
  props: { type: 'r', priority: 10 },
  value: {
    id: field('[12345] PARALEN 500 tbl 24x500 mg', drug),
    schedule: field('1-0-1', schedule),
    qty: field('2'),
    barcode: field('1234567890'),
    status: field('2'),
  },
});
const places = Array.from({ length: 30 }, (_, index) => 2 * index);
export const entry: DekurzJSON = { s: places.map(text), r: places.map((place) => prescription(place + 1)) };

export function measure(): Times {
  const sections = makeSections();
  const html = JSONToDekurz(entry, sections);
  const parts = html.split('</section>');
  const texts = (entry.s ?? []).map(({ value }) => value.s?.value ?? '');
  return {
    toHtml: undisturbed(() => JSONToDekurz(entry, sections)),
    toJson: undisturbed(() => dekurzToJSON(html)),
    cleanOwn: undisturbed(() => texts.forEach(cleanHtml)),
    cleanForeign: undisturbed(() => cleanHtml(html)),
    join: undisturbed(() => parts.join('</section>').length),
    parse: undisturbed(() => parseMarkup(html)),
    scan: undisturbed(() => texts.reduce((sum, each) => sum + [...each].length, 0)),
  };
}
