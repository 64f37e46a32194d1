import type { DekurzJSON } from 'shared/entry-json';
import type { CodeSystemItems } from 'shared/requests/search';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { sectionsToJSON } from 'zavuvavez/data';
import { Field } from 'zavuvavez/field';
import { FieldSwitchX } from 'zavuvavez/fields';
import { Section } from 'zavuvavez/sections';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import { Poucho } from '../../libs/poucho.ts';
import EditorPage from '../../pages/editor.tsx';
import { sagaExportPrintConfigs, sagaImportPrintConfigs } from '../../reducers/app.ts';
import { redSetAppointmentCals } from '../../reducers/appointments.ts';
import { redSwitchCurrentPatient } from '../../reducers/patient.ts';
import { entryAppData } from '../../resources/entry/app-data.ts';
import type { PrintItem, SetupDefinition } from '../../sagas/apis/prints/descriptor.ts';
import { openSettings } from '../../sagas/apis/prints/stored-settings.ts';
import { addTaskAppointments } from '../../sagas/apis/prints/task-add.ts';
import { templatesRepo } from '../../sagas/apis/templates.ts';
import watchPrintSettings from '../../sagas/print-settings-sagas.ts';
import { apiS } from '../../services/endpoints.ts';
import { PrintConfigurator } from '../../services/PrintConfigurator.ts';
import { user } from '../store.ts';
import { show } from '../views/page.tsx';

const definition = (): SetupDefinition => {
  const sections = [
    new Section('print', 'Tlač', '', [
      new Field('head', 'hlavička').setDefault('nemocnica'),
      new FieldSwitchX('sign', 'podpis').setDefault(1),
    ]),
  ];
  return { title: 'Recept', sections, value: sectionsToJSON(sections), allowPresets: true };
};
const item = (members: Partial<PrintItem> = {}): PrintItem =>
  ({
    id: 'recept',
    classId: 'print',
    itemId: 'print/0',
    displayName: 'Recept',
    priority: 0,
    enablePrinterProfile: true,
    ...members,
  }) as PrintItem;
const configurator = (members?: Partial<PrintItem>) => new PrintConfigurator(definition, true, item(members));
const setOf = ({ value }: { readonly value?: DekurzJSON | undefined }) =>
  ['head', 'sign'].map((name) => value?.print?.[0]?.value[name]?.value ?? '').join('/');
const runWith = async (preset?: string, config?: DekurzJSON) => setOf(await configurator().getConfigJson({}, preset, config));
const ids = async () => (await openSettings().find('')).map(({ _id, deleted }) => (deleted ? `-${_id}` : _id));

const field = (name: string) => document.querySelector<HTMLElement>(`[data-name="${name}"]`) as HTMLElement;
const button = (name: string) => page.getByRole('button', { name, exact: true });
async function write(text: string) {
  await userEvent.click(field('head'));
  getSelection()?.selectAllChildren(field('head'));
  await userEvent.keyboard(text);
}
async function choose(row: string) {
  await userEvent.click(button('Uložené sety nastavení'));
  await userEvent.click(page.getByText(row));
}

beforeEach(() => openSettings().truncate());
afterEach(() => void vi.restoreAllMocks());

test('what is set for a print, and the sets with names, are found by the next one; a deleted set stays deleted', async () => {
  const { dispatched } = await show(<EditorPage />);
  const config = { print: [{ value: { head: { value: 'z tlačidla' } } }] } as unknown as DekurzJSON;
  expect([await runWith(), await runWith('A'), await runWith(undefined, config)]).toEqual(['nemocnica/x', 'nemocnica/x', 'z tlačidla/x']);

  const first = configurator().open(undefined, {});
  await expect.element(page.getByRole('heading', { name: 'Recept' })).toBeVisible();
  await write('ambulancia');
  await userEvent.fill(page.getByLabelText('mm dole'), '5');
  await userEvent.click(button('Potvrdiť'));
  expect(await first).toMatchObject({ wasCancelled: false, _followParams: {}, opts: { printerProfile: { x: 0, y: 5, copies: '1' } } });
  expect(await runWith()).toBe('ambulancia/x');
  expect(dispatched()).toContainEqual(sagaExportPrintConfigs({ printId: 'recept' }));

  const second = configurator().open([{ id: 'print', label: 'Vytlačiť' }], {});
  await expect.element(button('Vytlačiť')).toBeVisible();
  await choose('vytvoriť nové nastavenie');
  await userEvent.keyboard('A{Enter}');
  await expect.element(page.getByText('A', { exact: true })).toBeVisible();
  await write('oddelenie');
  await userEvent.click(button('Vytlačiť'));
  expect(await second).toMatchObject({ action: 'print', _followParams: { preset: 'A' } });
  expect([await runWith(), await runWith('A'), await runWith('B')]).toEqual(['ambulancia/x', 'oddelenie/x', 'ambulancia/x']);
  expect((await configurator().getConfigData({})).opts.printerProfile).toBeNull(); // nothing is loaded
  const loaded = configurator();
  await loaded.loadValue('A');
  expect((await loaded.getConfigData({})).opts.printerProfile).toMatchObject({ y: 5 });

  const third = configurator({ _followParams: { preset: 'A' } }).open(undefined, {});
  await vi.waitFor(() => expect(field('head').textContent).toBe('oddelenie'));
  await choose('bežné nastavenie');
  await vi.waitFor(() => expect(field('head').textContent).toBe('ambulancia'));
  await userEvent.click(button('Uložené sety nastavení'));
  await userEvent.click(document.querySelector('.actions-dropdown li .remove') as Element);
  await userEvent.click(button('Potvrdiť').last());
  await vi.waitFor(async () => expect(await ids()).toContain('-print-preset|doktor|recept|A'));
  await userEvent.click(button('Zrušiť'));
  expect((await third).wasCancelled).toBe(true);
  expect(await runWith('A')).toBe('ambulancia/x');
});

test('after a print of the past the next one is of that entry, too, but not once its patient is opened who was not open then', async () => {
  const { store } = await show(<EditorPage />);
  store.dispatch(redSwitchCurrentPatient({ patientId: 'open' }));
  const focused = async (patientId: string) => {
    const asked = configurator().open(undefined, { s: { id: 'past', patientId } });
    await userEvent.click(button('Potvrdiť'));
    await asked;
    return store.getState().app.pageHistory.focusSessionId;
  };
  expect([await focused('other'), await focused('open')]).toEqual([null, 'past']);
});

test('stored settings also get a code that is still being looked up', async () => {
  await show(<EditorPage />);
  let answer = (_items: CodeSystemItems) => {};
  const asked = vi.spyOn(apiS, 'ask').mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const sections = getVeskSections().filter(({ code }) => code === 'vv');
  const value = { vv: [{ id: 1, order: 0, props: { type: 'vv' }, value: {} }] };
  const asking = { title: 'Recept', sections, value, allowPresets: true, appData: entryAppData };
  const opened = new PrintConfigurator(() => asking, true, item()).open(undefined, {});
  await vi.waitFor(() => expect(field('id')).not.toBeNull());
  await userEvent.click(field('id'));
  await userEvent.keyboard('5702');
  await choose('uložiť nastavenie');
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  const performance = { system: 'vykon', classId: 'vykon', itemId: 'vykon/5702', displayName: 'EKG', displayCode1: '5702' };
  answer({ vykon: { 5702: performance } });
  await vi.waitFor(() => expect(field('id').textContent).toContain('EKG'));
  const before = field('id');
  await choose('bežné nastavenie');
  await vi.waitFor(() => expect(before.isConnected).toBe(false));
  expect(field('id').textContent).toContain('EKG');
  await userEvent.click(button('Zrušiť'));
  await opened;
});

test('records of older versions are read and moved', async () => {
  const records = openSettings();
  const value = {
    print: [
      { id: 'print', order: 0, props: {}, value: { head: { value: 'staré' }, offsetTop: { value: '5' }, offsetLeft: { value: '0' } } },
    ],
  };
  await show(null);
  await records.putDoc('Recept', { value });
  await records.putDoc('doktor|Recept|A', { configJson1: { print: [{ id: 'print', value: { head: { value: 'A' } } }] } });
  await records.putDoc('doktor|printX', { x: 1 });
  expect([await runWith(), await runWith('A')]).toEqual(['staré/x', 'A/x']);
  expect(await ids()).toEqual(['doktor|printX', 'print-preset|doktor|recept|A', 'print|recept']);
  expect(await records.getDoc('print|recept')).toMatchObject({ printerProfile1: { x: 0, y: 5, copies: 1 } });
  await records.putDoc('print|recept', { configJson2: {} });
  expect(await runWith()).toBe('nemocnica/x');
});

test('a print runs with the filter that is stored for it, if the builder still knows it, else with the one it begins with', async () => {
  await show(null);
  const rule = (value?: string) => ({ id: 'od', field: 'od', operator: 'equal', value }) as const;
  const filters = [{ id: 'od', label: 'od' }];
  const rulesOf = async (version: number, preset?: string) => {
    const builder = { filters, version, rules: [rule('2026-12-01'), { ...rule(), id: 'do' }] };
    const { query } = await new PrintConfigurator(() => ({ queryBuilder: builder }), true, item()).getConfigJson({}, preset);
    return query?.rules.rules;
  };
  expect(await rulesOf(1)).toEqual([rule('2026-12-01')]);
  await openSettings().putDoc('print|recept', { configJson1: {}, query: { version: 1, rules: { rules: [rule('2025-01-01')] } } });
  expect([await rulesOf(1), await rulesOf(2)]).toEqual([[rule('2025-01-01')], [rule('2026-12-01')]]);
});

test('the login brings the copy of the server, but loses nothing that the server has not got', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { store, run } = await show(null);
  run(watchPrintSettings);
  const records = openSettings();
  const own = 'print-preset|doktor|recept|';
  for (const [id, members] of Object.entries({
    'print|gone': {},
    'print|recept': { x: 1, unsent: true },
    [`${own}A`]: { deleted: true, unsent: true },
    'doktor|printX': {},
  }))
    await records.putDoc(id, members);
  const ask = vi.spyOn(apiS, 'ask').mockRejectedValueOnce(new Error('offline')).mockResolvedValue({});
  const _printSettings = [{ _id: 'print|recept', x: 2 }, { _id: `${own}A` }, { _id: `${own}B` }, { _id: 'cudzie' }];
  const logIn = () => store.dispatch(sagaImportPrintConfigs({ user: { ...user(), _printSettings } as never }));
  logIn();
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce());
  expect(await ids()).toEqual(['doktor|printX', `-${own}A`, `${own}B`, 'print|recept']);
  expect(await records.getDoc('print|recept')).toMatchObject({ x: 1 });

  logIn(); // the first upload has failed
  await vi.waitFor(async () => expect(await ids()).toEqual(['doktor|printX', `${own}B`, 'print|recept']));
  expect(ask.mock.calls[1]?.[1]).toMatchObject({
    data: {
      printId: 'recept',
      // "B" may have been changed elsewhere since.
      settings: { prints: [{ _id: 'print|recept', x: 1 }], presets: [{ _id: `${own}A`, deleted: true }] },
    },
  });
  expect(await records.getDoc('print|recept')).not.toHaveProperty('unsent');
});

test('what an earlier version of the program kept under another name comes along and reaches the server', async () => {
  const older = new Poucho('settings');
  const documents = { 'print|recept': { x: 1 }, 'print|opis': { x: 1 }, 'doktor|printX': { y: 1 }, 'print-preset|sestra|opis|S': {} };
  for (const [id, members] of Object.entries(documents)) await older.putDoc(id, members);
  const records = openSettings();
  await records.putDoc('print|recept', { x: 2 });
  const { store, run } = await show(null);
  run(watchPrintSettings);
  const ask = vi.spyOn(apiS, 'ask').mockResolvedValue({});
  store.dispatch(sagaImportPrintConfigs({ user: { ...user(), _printSettings: [{ _id: 'print|recept', x: 2 }] } as never }));
  await vi.waitFor(async () => expect(await records.getDoc('print|opis')).toEqual({ _id: 'print|opis', _rev: expect.anything(), x: 1 }));
  expect(ask.mock.calls.map(([, body]) => body)).toMatchObject([{ data: { printId: 'opis' } }]);
  expect(await records.getDoc('print|recept')).toMatchObject({ x: 2 });
  expect(await ids()).toEqual(Object.keys(documents).toSorted());
  expect(await records.getDoc('print-preset|sestra|opis|S')).toMatchObject({ unsent: true }); // until she logs in
  expect((await indexedDB.databases()).map(({ name }) => name)).not.toContain('_pouch_settings');
  expect(await new Poucho('settings-backup').getDoc('doktor|printX')).toMatchObject({ y: 1 });
});

test('a form that begins anew each time is carried out, not only stored; without an action it can still be confirmed', async () => {
  await show(<EditorPage />);
  const asking = () => new PrintConfigurator(() => ({ ...definition(), dontSave: true }), true, item());
  const opened = asking().open([{ id: 'print', label: 'Vykonať', isDefault: true }], {});
  await expect.element(button('Vykonať')).toBeVisible();
  expect(button('Potvrdiť').query()).toBeNull();
  await userEvent.click(button('Vykonať'));
  expect(await opened).toMatchObject({ action: 'print' });
  const settings = asking().open(undefined, {});
  await userEvent.click(button('Potvrdiť'));
  expect((await settings).wasCancelled).toBe(false);
});

test('a reminder that lacks something stays open with what was written', async () => {
  const { store } = await show(<EditorPage />);
  store.dispatch(redSetAppointmentCals({ a: { label: 'Ordinácia' } }));
  vi.spyOn(templatesRepo, 'findAll').mockResolvedValue([]);
  const { setup, title } = addTaskAppointments;
  if (!setup) throw new Error('nothing is asked');
  const definitionOf = (templates: unknown) => setup.editorDef(title, templates, 'run');
  const actions = [{ id: 'print', label: 'Vykonať', isDefault: true }];
  const opened = new PrintConfigurator(definitionOf, true, item(), setup.editorData).open(actions, {});
  await vi.waitFor(() => expect(field('title')).not.toBeNull());
  await userEvent.click(field('title'));
  await userEvent.keyboard('Zajtra očkovanie');
  await userEvent.click(button('Vykonať'));
  await expect.poll(() => field('cal|a').title).toContain('chýbajú údaje: kalendáre, ');
  expect(field('title').textContent).toBe('Zajtra očkovanie');
  await userEvent.click(button('Zrušiť'));
  expect((await opened).wasCancelled).toBe(true);
});
