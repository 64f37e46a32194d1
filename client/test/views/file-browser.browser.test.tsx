import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
import { toolboxOpenFileViewer } from '../../reducers/toolbox.ts';
import watchToolboxSagas from '../../sagas/toolbox-sagas.ts';
import { show } from './page.tsx';

afterEach(() => vi.restoreAllMocks());

test('files are put in order by the keyboard, whose they are is told; a refusal is told and what was typed stays', async () => {
  let names = ['a.txt', 'b.txt'];
  let refusal = '';
  const asked: unknown[] = [];
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const { pathname, searchParams } = new URL(String(url), location.href);
    const body = JSON.parse(String((init as RequestInit).body ?? 'null'));
    if (pathname.endsWith('manager/1') && body) asked.push([searchParams.get('q'), body.item ?? body.items[0].path]);
    if (refusal) return Response.json({ error: { message: refusal, statusCode: 409, details: { _md: true } } }, { status: 409 });
    if (body?.item) names = ['a.txt', body.name.replace(/[<>]/g, '_')];
    if (body?.items) names = ['a.txt'];
    return Response.json({ dirname: 'md://', files: names.map((basename) => ({ type: 'file', basename, path: `md://${basename}` })) });
  });
  const { store, run } = await show(null);
  run(watchToolboxSagas);
  for (const [id, lastName] of Object.entries({ 1: 'Novák', 2: 'Masár' }))
    store.dispatch(redUpsertPatient({ id, data: { id, code: id, lastName }, sessions: [] }));
  store.dispatch(redSwitchCurrentPatient({ patientId: '1' }));
  store.dispatch(toolboxOpenFileViewer({ path: '1' }));
  await expect.element(page.getByText('b.txt')).toBeVisible();
  store.dispatch(redSwitchCurrentPatient({ patientId: '2' }));
  await expect.element(page.getByRole('dialog', { name: 'Súbory: Novák' })).toBeVisible();
  await userEvent.keyboard('{ArrowDown}');
  await page.getByRole('button', { name: 'Premenovať' }).click();
  refusal = 'Súbor patrí k dekurzu, preto mu názov zostáva.';
  await userEvent.fill(page.getByLabelText('Nový názov'), 'nález.txt');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent(refusal);
  await expect.element(page.getByLabelText('Nový názov')).toHaveValue('nález.txt');
  refusal = '';
  await userEvent.fill(page.getByLabelText('Nový názov'), 'nález <1>.txt');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement?.textContent).toContain('nález _1_.txt');
  await userEvent.keyboard('{Delete}');
  await expect.element(page.getByText('Ste si istý, že chcete zmazať súbor nález _1_.txt?')).toBeVisible();
  await page.getByRole('button', { name: 'Potvrdiť' }).click();
  await expect.poll(() => names).toEqual(['a.txt']);
  expect(asked).toEqual([
    ['rename', 'md://b.txt'],
    ['rename', 'md://b.txt'],
    ['delete', 'md://nález _1_.txt'],
  ]);
});
