import { parseSearchQuery } from 'shared/cleverData';
import { reportPriorities, reportTypes } from 'shared/cs/entries';
import { afterEach, expect, test, vi } from 'vitest';
import { validSourceTags } from '../../configs/search-tags.ts';
import { redCuUpdate } from '../../reducers/current-user.ts';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
import { Actions } from '../../sagas/apis/prints/Actions.ts';
import type { PrintDescriptor } from '../../sagas/apis/prints/descriptor.ts';
import { PrintsApi } from '../../sagas/apis/prints/PrintsApi.ts';
import { printerOnly } from '../../sagas/apis/prints/prototype.ts';
import { entry, user } from '../store.ts';
import { show } from '../views/page.tsx';

afterEach(() => void vi.restoreAllMocks());

const NEEDS_ENTRY = 'je nutné otvoriť dekurz';
const executeReport = vi.fn(async () => {});
const editorData = vi.fn(() => Promise.reject(new Error('asked')));
const forEntry: PrintDescriptor['isDisabled'] = ({ s }) => (s ? { priority: reportPriorities.hr } : NEEDS_ENTRY);
const registry: readonly PrintDescriptor[] = [
  { id: 'zoznam', title: 'Žiadanka' },
  {
    id: 'cenník',
    title: 'Čísla',
    altTitle: 'cenník výkonov',
    enableProfile: true,
    executeReport,
    setup: { editorDef: printerOnly, editorData },
  },
  { id: 'recept', title: 'Recept', isDisabled: forEntry },
  { id: 'davka', title: 'Dávka', isDisabled: () => true },
  { id: 'davka', title: 'Dávka inak', searchBy: 'vnútorné' },
  {
    id: 'pokazené',
    title: 'Pokazené',
    isDisabled: () => {
      throw new Error('broken');
    },
  },
  { id: 'oprava', title: 'Oprava', isDisabled: () => ({ type: reportTypes.akcia, message: { text: 'pozor', severity: 3 } }) },
  { id: 'dopyt', title: 'Dopyt', isDisabled: ({ s }) => (s ? { type: reportTypes.akcia } : 'nič'), executeReport },
];

async function openEntry(reports: object = {}) {
  const { store } = await show(null);
  store.dispatch(redCuUpdate({ currentUser: user({ prefs: { reports } }) }));
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1', lastName: 'Malá' }, sessions: [entry('e1')] }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  return store;
}
const ask = (text: string, api = new PrintsApi(registry)) => api.search(parseSearchQuery(text, [], validSourceTags));
const titles = async (text: string, api?: PrintsApi) =>
  (await ask(text, api)).items.map(({ displayName, disabled }) => `${disabled ? '-' : ''}${displayName}`);

test('prints are found by their words, and in the order of what the user has before him', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const store = await openEntry();
  expect(await titles('@tlac')).toEqual(['Recept', 'Čísla', 'Žiadanka']);
  expect(await titles('@tlac p=z')).toEqual(['Recept']);
  store.dispatch(redSwitchCurrentPatient({ patientId: null }));
  for (const [query, expected] of [
    ['', ['Čísla', 'Žiadanka']],
    ['*', ['-Recept', 'Čísla', 'Žiadanka']],
    ['CENNIK', ['Čísla']],
    ['a žiad', ['Žiadanka', 'Čísla']], // what has all words comes first
    ['rec', []],
    ['vnútorné', ['Dávka inak']],
    ['p=q', []],
    ['s=x', []],
    ['id="CENNIK"', ['Čísla']],
    ['id="recept"', []],
    ['* id="recept"', ['-Recept']],
  ] as const)
    expect([query, await titles(`@tlac ${query}`)]).toEqual([query, expected]);
  expect(await titles('@akcia *', new Actions(registry))).toEqual(['-Dopyt', 'Oprava']);
  expect((await ask('@akcia', new Actions(registry))).items).toMatchObject([
    { classId: 'action', displayName: 'Oprava', displaySubtitle: 'pozor', subtitleCssClass: 'sev-3' },
  ]);
});

test('the user has his own order, and leaves out what he never needs', async () => {
  await openEntry({ print: ['Žia', '-Čís'] });
  vi.spyOn(console, 'error').mockReturnValue();
  expect(await titles('@tlac p=o')).toEqual(['Žiadanka']);
  expect([await titles('@tlac s=s'), await titles('@tlac p=o s=a,s')]).toEqual([['Čísla'], ['Žiadanka', 'Čísla']]);
});

test('what was found is printed for the patient who was open then', async () => {
  const store = await openEntry();
  const [found] = (await ask('@tlac id="cennik" hrId="e1"')).items;
  store.dispatch(redSwitchCurrentPatient({ patientId: null }));
  await found?.actionFn?.();
  await expect(found?.setupFn?.(found, [])).rejects.toThrow('asked');
  const ofThen = expect.objectContaining({ _data: expect.objectContaining({ s: expect.objectContaining({ id: 'e1' }) }) });
  expect(executeReport).toHaveBeenCalledWith(ofThen);
  expect(editorData).toHaveBeenCalledWith(ofThen);
  expect([typeof found?.setupFn, found?.enablePrinterProfile, found?.exportFn]).toEqual(['function', true, undefined]);
});
