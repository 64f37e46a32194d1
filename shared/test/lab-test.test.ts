import type { DekurzSectionRecord } from 'shared/entry-json';
import { grouped } from 'shared/grouped';
import { byTest, isOfTest, labTestOf, scaleOf } from 'shared/lab-test';
import { expect, test } from 'vitest';

interface Sent {
  /** The practice's own code list. */
  readonly id?: string;
  readonly propLabTestId?: string;
  readonly u?: string;
}
const result = (text: string, props: Sent = {}, at = ''): DekurzSectionRecord & { readonly at: string } => ({
  ...{ id: '', order: 0, at, props: { type: 'lv' } },
  value: { id: { value: text, props: { ...props } } },
});

/** Each row is a test as laboratories, the code list and people have written it. */
const TESTS: readonly (readonly (string | readonly [string, Sent])[])[] = [
  [
    'PSA',
    'PSA celkové',
    'S-PSA',
    '[S-PSA] PSA',
    'PSA total (µg/l) [0-4]',
    'tPSA',
    ['[451] PSA celk.', { propLabTestId: '451', u: 'ng/ml' }],
  ],
  ['Voľné PSA', 'PSA voľné', 'PSA (voľné)', '[S-FPSA] fPSA (µg/l)'],
  ['PSA voľné/celkové', '[PSAR] PSA voľné / celkové (%)'],
  [
    ...['S-CHOL', 'S-Chol', 'Cholesterol', 'S-Cholesterol', 'S_Cholesterol', 'Cholesterol v sére', 'Cholest-celk'],
    ...['[02089832964] Chol_S Qn', 'Cholesterol celkový (mmol/l)', 'Chol. celk.'],
  ],
  ['HDL-Cholesterol', 'HDL cholesterol', 'S-HDL', 'Cholesterol HDL'],
  ['LDL-Cholesterol', 'LDL'],
  ['non-HDL cholesterol'],
  ['Glukóza', 'S-Glukóza', 'Glukóza v sére', 'P-GLU', '[S-GLU] Glukóza (mmol/l) [3.9-5.6]', 'glykemia', '[GLU] Glukoza'],
  ['U-Glukóza', 'Glukóza v moči', 'Moč glukóza', 'Moč - glukóza', '[U-GLU] Glukóza'],
  ['[B-GLU] Glukóza', 'Glukóza v krvi'],
  ['GLU'], // so do strips for urine say
  ['Glykovaný hemoglobín', 'HbA1c', 'HbA1c (%)', '[B-HBA1C] Glykovaný hemoglobín'],
  ['Hemoglobín', 'B-Hb', 'HGB', '[B-HGB] Hemoglobín (g/l)'],
  ['Leukocyty', 'B-Leu', 'WBC', '[B-LEU] Leukocyty'],
  ['Moč leukocyty', '[U-LEU] Leukocyty'],
  ['Neutrofily'],
  ['Neutrofily %'],
  ['Draslík', 'K', '[K]', '[S-K] Draslík', 'S-K (mmol/l)'],
  ['TSH', 'S-TSH', 'Tyreotropín'],
  ['fT4', 'T4 voľný', 'Voľný tyroxín'],
  ['T4'],
  ['Proteín S'],
  ['Proteín C'],
  ['p-ANCA'],
  ['c-ANCA'],
  ['CRP', 'C-reaktívny proteín', 'C-reaktívny proteín (CRP)', 'B-CRP'],
  ['hs-CRP'],
  ['CEA', 'S-CEA', 'Karcinoembryonálny antigén (CEA)', '[S_CEA] CEA (ng/ml)'],
  ['AFP', 'Alfa-1-fetoproteín'],
  ['AFP v tehotenstve'],
  ['CA 19-9', 'CA19-9', 'S-CA 19-9', '[CA199] Ca 19.9 (kU/l)'],
  ['CA 15-3', 'S_CA15-3'],
  ['CA 125', 'S-CA125'],
  ['LDH', 'Laktátdehydrogenáza'],
  ['Vápnik', 'Ca', 'S-Ca'],
  ['Ca ionizovaný'],
  ['Vitamín D', '25-OH vitamín D', 'Vitamín D (25-OH)'],
  ['1,25-OH vitamín D'],
  // A laboratory's own name, which the national code tells.
  [
    'Kalprotektín',
    ['[77] Kalprot. v stolici', { propLabTestId: '77', id: '00000000501' }],
    ['Kalprotektín', { propLabTestId: 'F-KAL', id: '00000000501' }],
  ],
  // The doctor has chosen another test before he wrote this one.
  [['Elastáza', { id: '00000000501' }]],
];
const written = TESTS.map((names) => names.map((name) => (typeof name === 'string' ? result(name) : result(...name))));
const textOf = (each: DekurzSectionRecord) => each.value.id?.value;

test('results of one test are found together however it is written, and no others', () => {
  const found = byTest(written.flat(), () => Math.random()); // none was sent with another
  expect(found.map((own) => own.map(textOf))).toEqual(written.map((own) => own.map(textOf)));
});

test('a laboratory that sends two codes at once under one name means two tests; people write no codes', () => {
  const [serum, urine, later, typed] = [
    result('[1021] Osmolalita', {}, '1.3.'),
    result('[2021] Osmolalita', {}, '1.3.'),
    result('[1021] Osmolalita', {}, '5.3.'),
    result('Osmolalita', {}, '5.3.'),
  ] as const;
  expect(byTest([serum, urine, later], ({ at }) => at)).toEqual([[serum, later], [urine]]);
  expect(byTest([later, typed], ({ at }) => at)).toEqual([[later, typed]]);
});

test('a test is found by the names that it is told to have, and by what people know it by', () => {
  const psa = result('[451] PSA celk.', { propLabTestId: '451', id: '00000000125' });
  const told = labTestOf(psa).names.join('|');
  expect([psa, result('PSA'), result('PSA voľné')].map((each) => isOfTest(each, told))).toEqual([true, true, false]);
  expect(['psa', 'tPSA', '451', '00000000125', 'PSA voľné', ''].map((name) => isOfTest(psa, name))).toEqual([
    true,
    true,
    true,
    true,
    false,
    false,
  ]);
});

test('units that tell the same are one, and no others', () => {
  const rows = [
    ['µg/l', 'ug/L', 'ng/ml'],
    ['10^9/l', 'G/l', 'x 10^9/L', '10^3/µl'],
    ['mmol/l'],
    ['mg/dl'],
    ['mg/l'],
    ['µkat/l'],
    ['U/l', 'IU/L'],
  ];
  expect([...grouped(rows.flat(), scaleOf).values()]).toEqual(rows);
});
