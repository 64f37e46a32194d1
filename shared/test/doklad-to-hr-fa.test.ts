import dokladToHrFa, { type DokladItem } from 'shared/doklad-to-hr-fa';
import { expect, test } from 'vitest';

const header = { summary: 'výkony', datumVystavenia: '2026-01-05T10:00:00Z', datumOdoslania: '2026-01-05T10:00:00Z', dniSplatnosti: '10' };
const convert = (item: Partial<DokladItem>) =>
  dokladToHrFa({ items: [{ header, ...item }], _identity: { name: 'MUDr. Brezová', code: 'A1', pzs: 'P1' } });

test('lines, dates and the customer of a document stand where the invoice editor has them', () => {
  const rows = [
    { label: 'EKG <b>', desc: 'pokojové', ks: '2', cenaj: 10.25 },
    { label: 'Vyšetrenia', sectionLabel: 'VV' },
    { label: 'CRP' },
  ];
  const invoice = convert({ rows, header: { ...header, to: { name: 'Malá & syn' }, text: '<i>x</i>' } });
  expect(invoice).toMatchObject({
    ...{ type: 'accounting-document', billTo: '0', state: 0, ownerId: 'A1@P1', summary: 'výkony' },
    data: {
      doklad: [{ value: { cs: { props: { propName: 'fa0' } }, splatnost: { value: '15.1.2026' } } }],
      subjekt: [{ value: { nazov: { value: 'Malá &amp; syn' } } }],
      riadok: [
        { id: 10, value: { text: { value: 'EKG &lt;b&gt; (pokojové)' }, spolu: { value: '20.5', props: { propValue: 20.5 } } } },
        { id: 11, value: { ks: { value: '1' }, spolu: { value: '', props: { propValue: null } } } },
      ],
      t: [{ id: 13, order: 13, value: { t: { value: '<i>x</i>' } } }],
    },
  });
});

test('a document without lines has its total on one; without a total there is no invoice', () => {
  expect(convert({ footer: { total: '120,50' } })).toMatchObject({
    data: { riadok: [{ value: { spolu: { props: { propValue: 120.5 } } } }] },
  });
  expect([convert({}), dokladToHrFa({ items: [] })]).toEqual([false, false]);
  const proforma = convert({ rows: [{ cenaj: 1 }], header: { ...header, datumOdoslania: false } });
  expect(proforma).toMatchObject({ data: { doklad: [{ value: { dodanie: { value: '' }, splatnost: { value: '', props: {} } } }] } });
});
