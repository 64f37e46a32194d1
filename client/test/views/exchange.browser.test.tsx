import { createMessage, encrypt } from 'openpgp';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { redSwitchCurrentPatient, redUpsertPatient, sagaImportVzor, serImportPatient } from '../../reducers/patient.ts';
import { type ExportModel, PromptExportData } from '../../resources/components/prompt-export-data.tsx';
import { PromptImportData } from '../../resources/components/prompt-import-data.tsx';
import { packExchangeBundle, unpackExchangeBundle } from '../../sagas/apis/md-patient.ts';
import { openDialog, openDialogs } from '../../services/dialogs.ts';
import { show } from './page.tsx';

const WRONG = 'Nezadali ste správne heslo, alebo ste zadali neplatné dáta pre import.';
const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabelText(name, { exact: true });
const confirm = () => userEvent.keyboard('{Control>}{Enter}{/Control}');

test.each([
  [{ contentType: 'pacient', exportedJSON: { lastName: 'Nováková' } }, 'pacient-novakova.mdd'],
  [{ contentType: 'vzor', exportedJSON: [{}], fn: 'Vzor PN 2' }, 'vzor-vzor-pn-2.mdd'],
  [{ contentType: 'vzor', exportedJSON: [{}], fn: '../krčnéMandle2x' }, 'vzor-krcne-mandle-2-x.mdd'],
  [{ contentType: 'pacient', exportedJSON: { __: {} } }, 'pacient-export.mdd'],
] as const)('%j is saved as %s, with the message that was typed last', async (model, name) => {
  await show(<p />);
  const saved: { name: string; content: Promise<string> }[] = [];
  const blobs: Blob[] = [];
  vi.spyOn(URL, 'createObjectURL').mockImplementation((blob) => `blob:${blobs.push(blob as Blob)}`);
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function click(this: HTMLAnchorElement) {
    saved.push({ name: this.download, content: (blobs.at(-1) as Blob).text() });
  });
  void openDialog(PromptExportData, { title: 'Export', ...model } as ExportModel);
  await expect.element(button('Do súboru')).toBeEnabled();
  await userEvent.keyboard('posielam ľúto');
  await confirm(); // at once
  await vi.waitFor(() => expect(saved).toHaveLength(1));
  expect(saved.map((file) => file.name)).toEqual([name]);
  const { msg, data } = await unpackExchangeBundle((await saved[0]?.content) ?? '');
  expect([msg, data, openDialogs()]).toEqual(['posielam ľúto', model.exportedJSON, []]);
  vi.restoreAllMocks();
});

async function open(text: string, code?: string) {
  const shown = await show(<p />);
  if (code !== undefined) {
    shown.store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code, lastName: 'Malá' }, sessions: [] }));
    shown.store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  }
  void openDialog(PromptImportData, { title: 'Import dát', clipboardContent: text });
  const sent = () => shown.dispatched().filter((each) => serImportPatient.match(each) || sagaImportVzor.match(each));
  return { ...shown, sent };
}

test('a wrong pass phrase says so and the dialog stays; the right one brings the content at once', async () => {
  const text = JSON.stringify({ type: 'vzor', msg: '', data: [{ title: 'Angína' }] });
  const { sent } = await open(await encrypt({ message: await createMessage({ text }), passwords: 'tajné' }));
  await expect.element(page.getByText(WRONG)).toBeVisible();
  await userEvent.keyboard('{Alt>}h{/Alt}nie');
  await confirm();
  await expect.element(page.getByText(WRONG)).toBeVisible();
  await expect.element(button('Importovať')).toBeDisabled();
  expect([sent(), openDialogs().length]).toEqual([[], 1]);
  await userEvent.fill(field('Heslo'), 'tajné');
  await confirm(); // before the dialog has shown what it is
  await vi.waitFor(() => expect(openDialogs()).toEqual([]));
  expect(sent()).toMatchObject([{ payload: { dataJSON: [{ title: 'Angína' }] } }]);
});

test.each([['text'], [btoa('{"type":"iné","data":{}}')], [btoa('{"type":"vzor","data":{}}')], [btoa('{"type":"pacient","data":"x"}')]])(
  'what is no bundle is refused: %s',
  async (text) => {
    const { sent } = await open(text);
    await expect.element(page.getByText(WRONG)).toBeVisible();
    await confirm();
    expect([sent(), openDialogs().length]).toEqual([[], 1]);
  },
);

const hrs = { hrs: { data: [{}, {}] } };
const target = (name: string) => page.getByRole('radio', { name });
test.each([
  ['of the open patient', { code: '1', lastName: 'Malá', __: hrs }, '1', 'použiť aktívneho', /Import zmení pacienta/, { handlePatient: 2 }],
  ['of another patient', { code: '2', lastName: 'Iná', __: hrs }, '1', 'z importu', undefined, { handlePatient: 1 }],
  ['without a patient', { __: hrs }, '', 'použiť aktívneho', /Import vytvorí len samotné HR záznamy/, { handlePatient: 1 }],
  ['while nobody is open', { __: hrs }, undefined, 'vytvoriť dočasného', /dočasného pacienta. Pokračovať/, { createDummyPatient: true }],
] as const)('entries %s go where the dialog says', async (_case, data, code, name, question, request) => {
  const { sent } = await open(await packExchangeBundle('pacient', '<img src=x onerror=alert(1)>', data), code);
  await expect.element(target(name)).toBeChecked();
  await expect.element(page.getByText('<img src=x onerror=alert(1)>')).toBeVisible();
  await confirm();
  if (question) {
    await expect.element(page.getByText(question)).toBeVisible();
    await userEvent.keyboard('{Escape}');
    await vi.waitFor(() => expect([sent().length, openDialogs().length]).toEqual([0, 1]));
    await confirm();
    await expect.element(page.getByText(question)).toBeVisible();
    await userEvent.click(button('Potvrdiť'));
  }
  await vi.waitFor(() => expect(openDialogs()).toEqual([]));
  const place = name === 'použiť aktívneho' ? { place: { patientId: 'a' } } : {};
  expect(sent()).toMatchObject([{ payload: { patientJSON: data, handleHr: 2, ...request }, ...place }]);
});

test('a file takes the place of what was typed, and of its pass phrase', async () => {
  const { sent } = await open('omyl');
  await userEvent.fill(field('Heslo'), 'tajné');
  const text = await packExchangeBundle('vzor', 'od kolegu', [{ title: 'Angína' }]);
  await userEvent.upload(page.getByLabelText('zo súboru'), new File([text], 'vzor-angina.mdd'));
  await expect.element(page.getByText('od kolegu')).toBeVisible();
  await expect.element(field('Heslo')).toHaveValue('');
  await confirm();
  await vi.waitFor(() => expect(sent()).toMatchObject([{ payload: { dataJSON: [{ title: 'Angína' }] } }]));
});

test('a temporary patient is chosen by a key and gets the name that is typed', async () => {
  const { sent } = await open(await packExchangeBundle('pacient', '', { __: hrs }), '1');
  await expect.element(target('použiť aktívneho')).toBeChecked();
  await expect.element(field('Meno dočasného pacienta')).toBeDisabled();
  await userEvent.keyboard('{Alt>}v{/Alt}');
  await userEvent.fill(field('Meno dočasného pacienta'), '<b>Nový</b>');
  await confirm();
  await expect.element(page.getByText("Import vytvorí dočasného pacienta menom '<b>Nový</b>'. Pokračovať?")).toBeVisible();
  await userEvent.click(button('Potvrdiť'));
  await vi.waitFor(() => expect(sent()).toMatchObject([{ payload: { createDummyPatient: '<b>Nový</b>' } }]));
});
