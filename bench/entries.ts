import type { DekurzJSON } from 'shared/entry-json';
import type { HrDocument } from 'shared/records';

const field = (value: string, props = {}) => ({ value, props });
const kinds = {
  vd: { id: field('[I10.90] Esenciálna hypertenzia', { id: 'I10.90' }) },
  vv: { id: field('[1] Konzultácia', { id: '1' }), count: field('1') },
  r: { id: field('[12345] PARALEN 500 tbl 24x500 mg', { id: 12345, idAtc: 'N02BE01' }), schedule: field('1-0-1'), qty: field('2') },
  t: { t: field('Pacient udáva bolesť hlavy. '.repeat(20)) },
};

/** An entry of so many days ago. */
export function entryOf(id: number, sections: number): HrDocument {
  const data: DekurzJSON = {};
  const names = Object.keys(kinds) as (keyof typeof kinds)[];
  for (let order = 0; order < sections; order++) {
    const type = names[order % names.length] ?? 't';
    data[type] = [...(data[type] ?? []), { id: order + 1, order, props: { type }, value: kinds[type] }];
  }
  const time = new Date(Date.now() - id * 86_400_000).toISOString();
  const owner = { ownerId: 'A12345020@P1', code: '7551014444', billTo: '25', patientId: 'p', u: 'doktor' };
  return { id: `e${id}`, state: 0, time, type: 'examination', summary: '', ...owner, data };
}
