import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { redUpsertPatient, sagaModelConflictDecision } from '../../reducers/patient.ts';
import { patientDataModel } from '../../resources/models/live.ts';
import { EditorEmpty } from '../../resources/navigation/components/dialogs/editor-empty.tsx';
import { ModelConflictDecision } from '../../resources/navigation/components/dialogs/model-conflict-decision.tsx';
import { Demographics } from '../../resources/patient/demographics.tsx';
import { workSagaModelConflictDecision } from '../../sagas/patient/conflicts.ts';
import { openDialog } from '../../services/dialogs.ts';
import { apiS } from '../../services/endpoints.ts';
import { show } from '../views/page.tsx';

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('two versions of an entry are told apart, and one is chosen with the keys', async () => {
  await show(null);
  const apply = { id: 'apply', title: 'Ponechaj moju verziu' };
  const copy = { id: 'save-as', title: 'Ulož tento dekurz ako kópiu', focus: true };
  const decision = openDialog(ModelConflictDecision, {
    title: 'Konflikt verzií dokumentov',
    actions: [{ id: 'dismiss', title: 'Zahoď moje zmeny' }, apply, copy],
    refType: 'hr',
    clientData: { time: '2026-03-05T08:30:00.000Z', summary: '', state: 0 },
    serverData: { state: 3 },
    clientMt: '2026-03-05T08:30:10.000Z',
    serverMt: '2026-03-05T08:31:20.000Z',
    clientSparkId: 'moje',
    serverSparkId: 'cudzie',
    mt: '2026-03-05T08:30:10.000Z',
    storeMt: null,
  });
  await expect.element(button(copy.title)).toHaveFocus();
  await expect.element(page.getByText('dekurz: 05.03.2026 09:30 "bez názvu" {state:0/3}')).toBeVisible();
  await expect.element(page.getByText('Medzitým bol dekurz stornovaný.')).toBeVisible();
  await expect.element(page.getByText('05.03.26 09:31:20')).toBeVisible();
  await userEvent.keyboard('{ArrowLeft}{Enter}');
  expect(await decision).toEqual({ wasCancelled: false, output: apply });
});

test('an Enter too many deletes no entry, Escape decides nothing, and who has left the entry may answer with a blank', async () => {
  await show(null);
  const actions = [
    { id: 'cancel', title: 'Nie', focus: true },
    { id: 'delete', title: 'Áno' },
  ];
  const ask = () => openDialog(EditorEmpty, { title: 'Prázdny dekurz', actions }, true);
  const first = ask();
  await expect.element(button('Nie')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  expect((await first).output).toMatchObject({ id: 'cancel' });
  const second = ask();
  await expect.element(button('Nie')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  expect(await second).toEqual({ wasCancelled: true });
  const third = ask();
  await expect.element(button('Nie')).toHaveFocus();
  await userEvent.keyboard(' ');
  expect((await third).output).toMatchObject({ id: 'cancel' });
});

test('who has decided between two versions writes on where he was', async () => {
  vi.spyOn(console, 'error').mockReturnValue(); // there is no server that keeps a journal
  const { run } = await show(<Demographics hidden={false} />);
  patientDataModel.pullFromStore({ id: 'a', lastName: 'Malá' }, 'a');
  const field = page.getByLabelText('Priezvisko', { exact: true });
  await field.click();
  const conflict = sagaModelConflictDecision({ storeChangeKey: 'patient_a', messageId: 'patient_a' });
  run(() => workSagaModelConflictDecision(conflict));
  await expect.element(page.getByRole('dialog', { name: 'Konflikt verzií dokumentov' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveFocus();
});

test('who keeps his version writes on while it is being saved', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { run, store } = await show(<Demographics hidden={false} />);
  const patient = { id: 'a', code: '1', lastName: 'Malá' };
  store.dispatch(redUpsertPatient({ id: 'a', data: patient }));
  patientDataModel.pullFromStore(patient, 'a');
  let save = (_answer: object) => {};
  const ask = vi.spyOn(apiS, 'ask').mockReturnValue(new Promise((resolve) => (save = resolve as typeof save)));
  const field = page.getByLabelText('Priezvisko', { exact: true });
  await field.click();
  const actions = [{ id: 'apply', title: 'Ponechaj moju verziu', focus: true }];
  const decided = run(() =>
    workSagaModelConflictDecision(sagaModelConflictDecision({ storeChangeKey: 'patient_a', messageId: 'patient_a', actions })),
  );
  await expect.element(button('Ponechaj moju verziu')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(field).toHaveFocus();
  await vi.waitFor(() => expect(ask).toHaveBeenCalledWith('PUT patients/:id', expect.anything(), expect.anything()));
  await userEvent.keyboard('{End}-Nová');
  save({ id: 'a', mt: '2026-03-05T08:31:20.000Z' });
  await decided.toPromise();
  await expect.element(field).toHaveValue('Malá-Nová');
});
