import { useState } from 'react';
import { formatDate, moveDate } from 'shared/dates';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { openPrompt } from '../../libs/dialogs.ts';
import { SimpleDateForm } from '../../resources/components/prompt/simple-date-form.tsx';
import { patientDataModel } from '../../resources/models/live.ts';
import { Demographics } from '../../resources/patient/demographics.tsx';
import { DatePickerField } from '../../resources/pickers/date-picker-field.tsx';
import { SearchSelectField } from '../../resources/pickers/search-select-field.tsx';
import { TimePickerField } from '../../resources/pickers/time-picker-field.tsx';
import { show } from './page.tsx';

const SHOWN = 'DD.MM.YYYY HH:mm';
const NOW = new Date(2026, 2, 5, 10, 20);

// The picked and typed dates count from a Thursday; timers run on.
beforeEach(() => void vi.useFakeTimers({ now: NOW, toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/** A form with one field, and what its value was each time it changed. */
async function showField(Field: typeof DatePickerField | typeof TimePickerField, start: Date | null, options: object = {}) {
  const values: (string | null)[] = [];
  let set: (date: Date | null) => void = () => {};
  function Form() {
    const [value, setValue] = useState(start);
    set = setValue;
    const onChange = (date: Date | null = null) => {
      values.push(date && formatDate(date, SHOWN));
      setValue(date);
    };
    return <Field label="Termín" value={value} onChange={onChange} {...options} />;
  }
  await show(<Form />);
  const field = page.getByLabelText('Termín');
  await userEvent.click(field);
  return { field, values, set: (date: Date | null) => set(date) };
}
const retype = (text: string) => userEvent.keyboard(`{Control>}a{/Control}${text}`);

test.each([
  ['+5', {}, '10.03.2026', '10.03.2026 12:00'],
  ['+2 t', {}, '19.03.2026', '19.03.2026 12:00'],
  ['-1', { withTime: true }, '04.03.2026 10:20', '04.03.2026 10:20'],
  ['zajtra', {}, '06.03.2026', '06.03.2026 12:00'],
  ['1.2.20', {}, '01.02.2020', '01.02.2020 12:00'],
  ['010220', {}, '01.02.2020', '01.02.2020 12:00'],
  ['1.2.2020 8:30', {}, '01.02.2020', '01.02.2020 12:00'],
  ['1.2.2020 8:30', { withTime: true }, '01.02.2020 08:30', '01.02.2020 08:30'],
  ['1.2.55', { isPast: true }, '01.02.1955', '01.02.1955 12:00'],
])('typed %s with %j shows %s', async (typed, options, shown, value) => {
  const { field, values } = await showField(DatePickerField, null, options);
  await userEvent.keyboard(`${typed}{Enter}`);
  await expect.element(field).toHaveValue(shown);
  expect(values).toEqual([value]);
});

test.each([
  ['zajtar', {}, 'Nesprávny dátum.'],
  ['+x', {}, 'Nesprávny dátum.'],
  ['31.2.2026', {}, 'Nesprávny dátum.'],
  ['6.3.2026', { isPast: true }, 'Dátum je v budúcnosti.'],
])('%s with %j is no date: the text stays, marked, until it is corrected', async (typed, options, problem) => {
  const { field, values } = await showField(DatePickerField, NOW, options);
  await retype(`${typed}{Tab}`);
  await expect.element(page.getByText(problem)).toBeVisible();
  await expect.element(field).toHaveValue(typed);
  await expect.element(field).toHaveAttribute('aria-invalid', 'true');
  expect(values).toEqual([null]);
  await userEvent.click(field);
  await retype('1.3.2026{Enter}');
  await expect.element(field).toHaveValue('01.03.2026');
  await expect.element(page.getByText(problem)).not.toBeInTheDocument();
});

test('the own date typed again stays as typed; a value from outside replaces it', async () => {
  const { field, values, set } = await showField(DatePickerField, NOW);
  await retype('5.3.26{Enter}');
  await expect.element(field).toHaveValue('5.3.26');
  expect(values).toEqual([]);
  set(moveDate(NOW, 1, 'd'));
  await expect.element(field).toHaveValue('06.03.2026');
});

const open = '{Control>} {/Control}';
test.each([
  ['the next week', `${open}{ArrowDown}{Enter}`, {}, ['12.03.2026 00:00']],
  ['nothing after Escape', `${open}{ArrowDown}{Escape}`, {}, []],
  [
    'a day with its time',
    `${open}{ArrowRight}{Enter}{ArrowDown}{ArrowRight}{Enter}{ArrowRight}{Enter}`,
    { withTime: true },
    ['06.03.2026 00:00', '06.03.2026 07:05'],
  ],
])('the calendar gives %s by the keyboard', async (_what, keys, options, expected) => {
  const { field, values } = await showField(DatePickerField, NOW, options);
  await userEvent.keyboard(keys);
  expect(values).toEqual(expected);
  await expect.element(field).toHaveFocus();
  expect(document.querySelector('.editor-picker')).toBeNull();
});

test('"dnes" gives today and the focus back; an opened calendar goes with the focus', async () => {
  const { field, values } = await showField(DatePickerField, null);
  await userEvent.click(page.getByLabelText('Kalendár'));
  await userEvent.click(page.getByRole('button', { name: 'dnes' }));
  expect(values).toEqual(['05.03.2026 00:00']);
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard(open);
  expect(document.querySelector('.editor-picker')).not.toBeNull();
  await userEvent.keyboard('{Tab}');
  await vi.waitFor(() => expect(document.querySelector('.editor-picker')).toBeNull());
});

test.each([
  ['830{Enter}', null],
  ['8:30{Enter}', '05.03.2026 08:30'],
  ['0830{Enter}', '05.03.2026 08:30'],
  ['2560{Enter}', null],
  [`${open}{Enter}{ArrowLeft}{Enter}`, '05.03.2026 10:55'],
])('the time of %s', async (keys, expected) => {
  const { values } = await showField(TimePickerField, null);
  await userEvent.keyboard(keys);
  expect(values).toEqual([expected]);
});

const cities = Object.entries({ nr: 'Nitra', tt: 'Trnava', tn: 'Trenčín' }).map(([id, text]) => ({ id, text }));

function Cities({ chosen }: { readonly chosen: string[] }) {
  const [value, setValue] = useState('nr');
  const onChange = (id: string) => {
    chosen.push(id);
    setValue(id);
  };
  return <SearchSelectField label="Mesto" icon="place" choices={cities} value={value} onChange={onChange} />;
}

test.each([
  ['tren{Enter}', ['tn'], 'Trenčín'],
  ['{ArrowDown}{ArrowDown}{Enter}', ['tt'], 'Trnava'],
  ['xyz{Enter}{Tab}', [], 'Nitra'],
])('of a list the choice after %s', async (keys, expected, text) => {
  const chosen: string[] = [];
  await show(<Cities chosen={chosen} />);
  const field = page.getByLabelText('Mesto', { exact: true });
  await userEvent.click(field);
  await userEvent.keyboard(keys.startsWith('{') ? keys : `{Control>}a{/Control}${keys}`);
  await expect.element(field).toHaveValue(text);
  expect(chosen).toEqual(expected);
});

test('a dialog asks for a date and takes no text that is none', async () => {
  await show(null);
  const answer = openPrompt({ header: 'Vybavené', form: { view: SimpleDateForm, fields: { value: { label: 'Dátum' } } } });
  const field = page.getByLabelText('Dátum');
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('zajtar{Enter}');
  await userEvent.click(page.getByRole('button', { name: 'Potvrdiť' }));
  await expect.element(field).toHaveFocus();
  await retype('zajtra{Enter}');
  expect((await answer).output?.data.value).toEqual(new Date(2026, 2, 6, 12));
});

test('a birth date that can not be read, or was typed for another patient, leaves the known one in the record', async () => {
  await show(<Demographics hidden={false} />);
  patientDataModel.pullFromStore({ id: 'a', birthDate: '1980-02-01T11:00:00.000Z' }, 'a');
  const field = page.getByLabelText('Dátum narodenia');
  await expect.element(field).toHaveValue('01.02.1980');
  await userEvent.click(field);
  await retype('31.2.1980{Tab}');
  await expect.element(field).toHaveAttribute('aria-invalid', 'true');
  expect(patientDataModel.values.birthDate).toBe('1980-02-01T11:00:00.000Z');
  await userEvent.click(field);
  await retype('2.2.45{Enter}');
  expect(patientDataModel.values.birthDate).toBe(new Date(1945, 1, 2, 12).toISOString());
  // Another patient comes while a date is being typed.
  await retype('3.3.1950');
  patientDataModel.pullFromStore({ id: 'b', birthDate: '1990-05-05T10:00:00.000Z' }, 'b');
  (document.activeElement as HTMLElement).blur();
  await expect.element(field).toHaveValue('05.05.1990');
  expect(patientDataModel.values.birthDate).toBe('1990-05-05T10:00:00.000Z');
});
