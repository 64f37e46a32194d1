import type { HrDocument } from 'shared/records';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { unsavedTemplates } from '../../libs/unsaved-templates.ts';
import { sagaMemoEdit } from '../../reducers/memo.ts';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
import watchMemoSagas from '../../sagas/memo-sagas.ts';
import { abortAllDialogs } from '../../services/dialogs.ts';
import { CI, identity } from '../store.ts';
import { show } from './page.tsx';

const saved: { descriptor: object; doc: HrDocument & { solveConflict?: string } }[] = [];
let refusal: object | undefined;

beforeEach(async () => {
  saved.length = 0;
  refusal = undefined;
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const memo = { id: 'm1', mt: '2026-03-05T08:00:00.000Z', type: 'memo', patientId: 'a', data: {} };
    if (!String(url).endsWith('memo-update')) return Response.json(memo);
    if (refusal) return Response.json({ error: { statusCode: 409, ...refusal } }, { status: 409 });
    const body = JSON.parse(String((init as RequestInit).body));
    saved.push(body);
    return Response.json({ ...memo, ...body.doc });
  });
  const { store, run } = await show(null, { ci: CI, identities: { [CI]: identity(CI) } });
  run(watchMemoSagas);
  for (const [id, lastName] of Object.entries({ a: 'Malá', b: 'Veľký' }))
    store.dispatch(redUpsertPatient({ id, data: { id, code: id, lastName } }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(sagaMemoEdit());
  await expect.element(page.getByText('Sumárny dekurz: Malá')).toBeVisible();
  store.dispatch(redSwitchCurrentPatient({ patientId: 'b' }));
});
afterEach(() => vi.restoreAllMocks());

const dialog = () => document.querySelector('.dialog.memo');

test('a memo that the server refuses stays open with its text; the next saving goes to the same patient', async () => {
  refusal = { message: 'Dokument medzitým zmenil niekto iný', details: { _md: true, context: 'model-conflict' } };
  await userEvent.keyboard('alergia na jod');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('medzitým zmenil niekto iný');
  expect(dialog()?.textContent).toContain('alergia na jod');
  refusal = undefined;
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.poll(dialog).toBeNull();
  expect(saved).toMatchObject([{ descriptor: { patientId: 'a', identity: CI }, doc: { solveConflict: 'override' } }]);
  expect(JSON.stringify(saved[0]?.doc.data)).toContain('alergia na jod');
});

test('a memo is saved when the program ends, and comes back when its dialog was closed and it can not be saved', async () => {
  await userEvent.keyboard('alergia');
  expect(unsavedTemplates.size).toBe(1);
  await Promise.all([...unsavedTemplates].map((each) => each.save()));
  expect([saved.length, unsavedTemplates.size]).toEqual([1, 0]);

  refusal = { message: 'Disk je plný.', details: { _md: true } };
  await page.getByText('alergia').click();
  await userEvent.keyboard('{End} na jod');
  abortAllDialogs();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Disk je plný.');
  expect(dialog()?.textContent).toContain('alergia na jod');
  refusal = undefined;
  await userEvent.keyboard('{Escape}');
  await page.getByRole('button', { name: 'Potvrdiť' }).click();
  await expect.poll(dialog).toBeNull();
  expect([saved.length, unsavedTemplates.size]).toEqual([1, 0]);
});
