import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { FieldInlineForm } from 'zavuvavez/fields/dialog';
import { readFormRecord } from 'zavuvavez/sections/form-record';
import { parseValue } from 'zavuvavez/values';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import { entryOf, TestEditor } from './entry-editor.ts';

let editor: TestEditor;
let patient: object;
/** The form that was asked for. */
let form: FieldInlineForm | undefined;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 11, 9) });
  patient = { id: 1, address: 'Hlavná 5', postcode: '010 01', city: 'Žilina', country: '', telephone: '0900' };
  editor = new TestEditor(getVeskSections({}, true));
  editor.appData.currentPatient = () => patient;
  editor.el.addEventListener('multi-editor:open-field-vm-editor', (event) => {
    form = (event as CustomEvent<{ field: FieldInlineForm }>).detail.field;
  });
});
afterEach(() => {
  editor.remove();
  vi.useRealTimers();
});

const at = (code: string) => editor.shown().findIndex(({ dataset }) => dataset.type === code);
const text = (name: string, code = 'edpn') => editor.field(name, at(code)).textContent;
const record = (code = 'edpn') => readFormRecord(parseValue(editor.shown()[at(code)] as HTMLElement).formData);
const wrong = (code = 'edpn') =>
  Object.entries(parseValue(editor.shown()[at(code)] as HTMLElement)).flatMap(([name, { error }]) => (error ? [name] : []));
const march = (day: number) => new Date(2026, 2, day, 12);

async function write(code: string): Promise<void> {
  editor.load(entryOf(['vd', { id: '[J20.9] Bronchitída' }], ['t', { t: '' }]));
  editor.field('id').dataset.id = 'J20.9';
  editor.focusField('t', 1);
  await userEvent.keyboard(`${code}.`);
}
const filled = {
  ...{ praceneschopnyOd: march(11), datumVystavenia: march(11), datumZmeny: march(11), dg: 'J20.9', dgPlatnostOd: march(11) },
  ...{ trvanieDpn: march(17), praceschopnyOd: march(18), dovodDpn: '02089917401', dovodPlatnostOd: march(11), alkohol: 1, idDpn: '' },
  ...{ ulica: 'Krátka', ocCislo: '12', supCislo: '345', mesto: 'Martin', krajina: 'Slovensko', poznamkaDpn: 'TK <140/90>, "ok" &amp;' },
  vychadzky: [
    { casOd: '08:00', casDo: '10:00', platnostOd: march(11) },
    { casOd: '16:00', casDo: '18:00', platnostOd: march(11) },
  ],
  vynimky: [],
};

test('a notice begins with what is known; its form fills it as one step, letter for letter', async () => {
  await write('edpn');
  expect([text('dg'), text('praceneschopnyOd'), text('adresa')]).toEqual([
    '[J20.9] Bronchitída',
    '11.03.2026',
    'Hlavná 5, 010 01 Žilina, Slovensko',
  ]);
  expect(wrong()).toEqual(['trvanieDpn', 'dovodDpn']);
  const before = editor.toJSON();
  editor.focusField('form', at('edpn'));
  await userEvent.keyboard('{F2}');
  form?.editorSubmitted(filled);
  expect(wrong()).toEqual([]);
  expect(['trvanieDpn', 'dovodDpn', 'alkohol', 'maVychadzky', 'maVynimky', 'adresa'].map((name) => text(name))).toEqual([
    ...['17.03.2026', 'Úraz', 'áno', 'áno', 'nie'],
    'Krátka 12/345, Martin, Slovensko',
  ]);
  expect(editor.shown()[at('edpn')]?.querySelector('label[data-for="praceschopnyOdHelp"]:not(.hidden)')).not.toBeNull();
  expect(record()).toMatchObject({ poznamkaDpn: filled.poznamkaDpn, vychadzky: [{ casOd: '08:00' }, { casDo: '18:00' }] });
  expect(record()).not.toHaveProperty('dovodDpn');
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(editor.toJSON()).toEqual(before);
});

test('what was sent takes no typing and stays right; its form still changes it', async () => {
  await write('edpn');
  editor.focusField('form', at('edpn'));
  await userEvent.keyboard('{F2}');
  form?.editorSubmitted(filled);
  const json = editor.toJSON();
  const [notice] = json.edpn ?? [];
  if (!notice) throw new Error('no notice');
  const sent = { ...notice, props: { ...notice.props, sent: '2026-03-11', hasId: 1 } };
  const value = { ...sent.value, idDpn: { value: 'PN1', props: {} } };
  vi.setSystemTime(new Date(2026, 2, 25, 9));
  editor.load({ ...json, edpn: [{ ...sent, value }] });
  editor.focusField('trvanieDpn', at('edpn'));
  await userEvent.keyboard('x');
  expect([text('trvanieDpn'), wrong()]).toEqual(['17.03.2026', []]);
  form = undefined;
  editor.focusField('adresa', at('edpn'));
  await userEvent.keyboard('{F2}');
  (form as FieldInlineForm | undefined)?.editorSubmitted({ ...filled, idDpn: 'PN1', vychadzky: [] });
  expect([text('maVychadzky'), text('idDpn'), editor.shown()[at('edpn')]?.dataset.sent]).toEqual(['nie', 'PN1', '2026-03-11']);

  // Copied into the entry of somebody else, it is a new notice with his address.
  patient = { id: 2, address: 'Dlhá 1', city: 'Praha', country: 'Česko' };
  const [copied] = editor.toJSON().edpn ?? [];
  editor.load(entryOf(['t', { t: '' }]));
  await editor.insertSectionsFromHistory(copied ? [copied] : [], 'last', editor.shown()[0]);
  expect(['adresa', 'idDpn', 'maVychadzky', 'trvanieDpn'].map((name) => text(name))).toEqual([
    'Dlhá 1, Praha, Česko',
    '',
    'nie',
    '17.03.2026',
  ]);
  expect(record()).toEqual({ ulica: 'Dlhá 1', mesto: 'Praha', krajina: 'Česko' });
  const copy = editor.shown()[at('edpn')] as HTMLElement;
  expect([copy.dataset.sent, copy.dataset.hasId, copy.querySelector('[data-name="dovodDpn"]')?.className]).toEqual([
    ...[undefined, undefined],
    expect.not.stringContaining('readonly'),
  ]);
});

test.each([
  ['a start four days ago', { praceneschopnyOd: march(7) }, ['praceneschopnyOd']],
  ['the same when treated abroad', { praceneschopnyOd: march(7), liecbaCudzina: true }, []],
  ['three days ago', { praceneschopnyOd: march(8) }, []],
  ['back at work today', { praceschopnyOd: march(11), trvanieDpn: march(10) }, ['praceschopnyOd', 'maVychadzky']],
  ['a day between', { trvanieDpn: march(16) }, ['praceschopnyOd']],
  ['an end in four months', { trvanieDpn: new Date(2026, 6, 17), praceschopnyOd: null }, ['trvanieDpn']],
  ['no town', { mesto: '' }, ['adresa']],
  ['outings from two days', { vychadzky: [filled.vychadzky[0], { ...filled.vychadzky[1], platnostOd: march(12) }] }, ['maVychadzky']],
  ['an outing without an end', { vychadzky: [{ ...filled.vychadzky[0], casDo: null }] }, ['maVychadzky']],
])('a notice is checked: %s', async (_name, change, errors) => {
  await write('edpn');
  editor.focusField('form', at('edpn'));
  await userEvent.keyboard('{F2}');
  form?.editorSubmitted({ ...filled, ...change });
  expect(wrong()).toEqual(errors);
});

test('the day before the return follows it when that is typed, and no pasted notice', async () => {
  await write('edpn');
  editor.focusField('praceschopnyOd', at('edpn'));
  await userEvent.keyboard('20.3.2026{Tab}');
  expect(text('trvanieDpn')).toBe('19.03.2026');
  editor.caretIn('trvanieDpn', at('edpn'), 0, 10);
  await userEvent.keyboard('15.3.2026{Tab}');
  const [notice] = editor.toJSON().edpn ?? [];
  await editor.insertSectionsFromHistory(notice ? [notice] : [], 'replace', editor.shown()[at('edpn')]);
  expect(text('trvanieDpn')).toBe('15.03.2026');
});

test('a PCR request lacks the number of the house until its form has it', async () => {
  await write('z-covid');
  expect([text('vOrderDiagnose', 'z-covid'), wrong('z-covid')]).toEqual(['[J20.9] Bronchitída', ['adresa']]);
  editor.focusField('form', at('z-covid'));
  await userEvent.keyboard('{F2}');
  const address = { City: 'Žilina', ZipCode: '01001', Country: 'SK', StreetName: 'Hlavná', StreetNumber: '5' };
  const given = Object.fromEntries(Object.entries(address).map(([name, value]) => [`vPermanentAddress${name}`, value]));
  form?.editorSubmitted({ ...given, vOrderDiagnose: 'J20.9', vRequiredScreening: 'SARS-CoV-2 RNA (PCR)', vOtherSymptoms: 'a<b' });
  expect([text('adresa', 'z-covid'), wrong('z-covid')]).toEqual(['Hlavná 5, 01001 Žilina, SK', []]);
  expect(record('z-covid')).toEqual({ ...given, vOtherSymptoms: 'a<b' });
});

test('a paper notice that is copied has neither the number nor the employer of the other one', async () => {
  editor.load(entryOf(['pn', { id: 'A000123', for: 'Pekáreň', adresa_pocas_PN: 'Hlavná 5', znacka: 'x' }]));
  await editor.insertSectionsFromHistory(editor.toJSON().pn ?? [], 'after', editor.shown()[0]);
  expect(['id', 'for', 'adresa_pocas_PN', 'znacka'].map((name) => editor.field(name, 1).textContent)).toEqual(['', '', '', 'x']);
});

test('the end of a sick leave begins with the number of the notice; a certificate with the month that counts', async () => {
  editor.load(entryOf(['pn', { id: 'A000123' }], ['t', { t: '' }]));
  editor.focusField('t', 1);
  await userEvent.keyboard('xpn.');
  expect(text('id', 'xpn')).toBe('A000123');
  for (const [day, until] of [
    [10, '28.02.2026'],
    [11, '31.03.2026'],
  ] as const) {
    vi.setSystemTime(march(day));
    editor.load(entryOf(['t', { t: '' }]));
    editor.focusField('t');
    await userEvent.keyboard('t-preukaz-trvania-dpn.');
    expect(text('praceneschopny_do', 't-preukaz-trvania-dpn')).toBe(until);
  }
});
