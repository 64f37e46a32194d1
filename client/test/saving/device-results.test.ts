import type { DekurzJSON } from 'shared/entry-json';
import { beforeEach, expect, test, vi } from 'vitest';
import { servePractice } from '../../../server/test/served-practice.ts';
import { newFolder } from '../../../server/test/server-process.ts';
import { startCrashing, startUnreliable, type UnreliableServer } from './unreliable.ts';

vi.mock('../../configs/saga.ts', async (original) => {
  const { default: config } = await original<typeof import('../../configs/saga.ts')>();
  return { default: { ...config, debounce: { ...config.debounce, watchForChangesToSaveToMd: { signal: 50, timeout: 300 } } } };
});
beforeEach(() => {
  vi.resetModules();
  for (const channel of ['error', 'log', 'warn'] as const) vi.spyOn(console, channel).mockReturnValue();
});

const RESULT = '1700000000000-a';

/** A doctor who writes, while a device examines the patient. */
async function examination(given?: UnreliableServer) {
  const { openPractice } = await import('./practice.ts');
  const { sections, textOf } = await import('./texts.ts');
  const { JSONToDekurz } = await import('zavuvavez/data');
  const { sectionsConfigToJson } = await import('../../libs/session-editor-helpers.ts');
  const { setVmRef } = await import('../../libs/view-models.ts');
  const { qvAddSectionToDekurz } = await import('../../libs/window-functions.ts');
  const page = await openPractice(given ?? (await startUnreliable(await servePractice())));
  const { entryModel } = page;
  const write = (data: DekurzJSON) => entryModel.edit('content', JSONToDekurz(data));
  const takeSections = async (given: unknown, mayCome: () => boolean) => {
    const ekg = await sectionsConfigToJson(given as never);
    if (!mayCome()) return false;
    write({ ...entryModel.dataToState().data, ekg: ekg.map((section) => ({ ...section, id: 9, order: 9 })) });
    return true;
  };
  setVmRef('session', { viewModel: { takeSections } });

  const patient = await page.newPatient('1');
  await page.open(patient.id, { changeMode: 'session' });
  write(sections('bolesti') ?? {});
  await vi.waitFor(() => expect(page.pending()).toEqual([]));
  const target = { patientId: patient.id, hrId: page.entry()?.id ?? null, result: RESULT };
  let answer: boolean | undefined;
  return {
    ...page,
    patient,
    /** As the host does it, which may have missed the answer. */
    async handOver(more: { readonly hrId?: string | null } = {}) {
      answer = undefined;
      const handed = qvAddSectionToDekurz([{ section: 'ekg', fields: { fr: '72' } }], { ...target, ...more }, false);
      void handed.then((isSaved) => (answer = isSaved));
      await vi.waitFor(() => expect(answer !== undefined || page.pending().length > 0).toBe(true));
    },
    answered: (isSaved: boolean) => vi.waitFor(() => expect(answer).toBe(isSaved)),
    isAnswered: () => answer !== undefined,
    deleteSection: () => write(sections('bolesti') ?? {}),
    stored: async () => {
      const entries: { data: DekurzJSON }[] = await page.stored(`patients/${patient.id}/hrs`);
      return entries.map((entry) => [textOf(entry as never), entry.data.ekg?.map(({ value }) => value.fr?.value) ?? []]);
    },
  };
}

test('the result of a device is taken when the server has it, and comes in once however often it is handed over', async () => {
  const line = await startCrashing(newFolder());
  const { handOver, answered, isAnswered, deleteSection, stored, newEntry, written, entry, pending } = await examination(line);
  await line.kill();
  await handOver();
  await handOver();
  await vi.waitFor(() => expect(line.calls.filter(({ method }) => method === 'PUT').length).toBeGreaterThan(2));
  expect(isAnswered()).toBe(false);
  await line.restart();
  await answered(true);
  expect(await stored()).toEqual([['bolesti', ['72']]]);

  // The user has deleted it, and writes elsewhere.
  deleteSection();
  await vi.waitFor(() => expect(pending()).toEqual([]));
  await handOver();
  await answered(true);
  const { id } = entry() ?? {};
  newEntry();
  await vi.waitFor(() => expect([written(), entry()?.id === id]).toEqual(['', false]));
  await handOver({ hrId: null });
  await answered(true);
  expect(await stored()).toEqual([['bolesti', []]]);
});

test('a result that the user deletes before the server has seen it is not handed over again', async () => {
  const { line, handOver, answered, deleteSection, stored } = await examination();
  line.fate = () => 'lost';
  await handOver();
  deleteSection();
  line.fate = () => 'answered';
  await answered(true);
  expect(await stored()).toEqual([['bolesti', []]]);
});

test('the next run of the program finds a result that the server got in the last moment, under whatever id its entry has', async () => {
  const first = await examination();
  first.line.fate = () => 'unanswered';
  await first.handOver();
  await vi.waitFor(async () => expect(await first.stored()).toEqual([['bolesti', ['72']]]));
  expect(first.isAnswered()).toBe(false);
  first.line.fate = () => 'answered';

  vi.resetModules();
  const { openPage } = await import('../patients/page.ts');
  const { setVmRef } = await import('../../libs/view-models.ts');
  const { qvAddSectionToDekurz } = await import('../../libs/window-functions.ts');
  const page = await openPage({ ...first.line.server, url: first.line.url });
  const takeSections = vi.fn(async () => true);
  setVmRef('session', { viewModel: { takeSections } });
  await page.open(first.patient.id, { changeMode: 'session' });
  expect(await qvAddSectionToDekurz([{ section: 'ekg' }], { patientId: first.patient.id, hrId: null, result: RESULT }, false)).toBe(true);
  expect(takeSections).not.toHaveBeenCalled();
});

test('who gives his changes up gets the result again, who deletes a new entry with it does not', async () => {
  const { line, handOver, answered, store, state, dialog, pending, newEntry, written, stored } = await examination();
  const { serDeleteHrs } = await import('../../reducers/patient.ts');
  const { redStoreDismissChange } = await import('../../reducers/store-changes.ts');
  line.fate = ({ method }) => (method === 'GET' ? 'answered' : 'lost');
  await handOver();
  store.dispatch(redStoreDismissChange({ id: pending()[0] ?? '' }));
  await answered(false);

  newEntry();
  await vi.waitFor(() => expect(written()).toBe(''));
  await handOver({ hrId: null });
  store.dispatch(serDeleteHrs({ hrIds: [state().patient.currentPatientSession || ''], redirectToHistory: true }));
  (await dialog()).ok();
  await answered(true);
  expect(await stored()).toEqual([['bolesti', []]]);
});
