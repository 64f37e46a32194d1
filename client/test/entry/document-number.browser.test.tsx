import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { FieldSequenceDynamic } from 'zavuvavez/fields/sequence';
import SequenceDynamic from '../../resources/editor/wizards/sequence-dynamic.tsx';
import { fetchSequence, postSequence, setN } from '../../sagas/apis/md-doklad.ts';
import { openDialog } from '../../services/dialogs.ts';
import { show } from '../views/page.tsx';

vi.mock(import('../../sagas/apis/md-doklad.ts'), async (original) => ({
  ...(await original()),
  fetchSequence: vi.fn(),
  postSequence: vi.fn(),
  setN: vi.fn(),
}));

const value = (text: string, props: object = {}) => ({ value: text, props, ids: {} });
const open = async (number = '') => {
  await show(<p />);
  const cs = value(number, { name: 'fa0', pattern: 'FA{RRRR}/{NNNN}' });
  const dodanie = value('', { value: '2026-03-05T10:00:00.000Z' });
  return openDialog(SequenceDynamic, { field: new FieldSequenceDynamic('cs'), sectionData: { cs, dodanie }, sectionProps: {} } as never);
};
const serial = page.getByLabelText('Poradové číslo:');
const number = page.getByLabelText('Číslo dokladu', { exact: true }).last();
const written = () => vi.mocked(setN).mock.calls.map(([, , , start, more]) => [start, more?.onlyForward]);

beforeEach(() => {
  vi.clearAllMocks();
  vi.mocked(fetchSequence).mockResolvedValue('FA2026/0012');
  // A colleague has taken that one meanwhile.
  vi.mocked(postSequence).mockResolvedValue(['FA2026/0013']);
  vi.mocked(setN).mockResolvedValue({});
});

test('what the series proposes is taken when it is confirmed, and not before', async () => {
  const cancelled = open();
  await expect.element(number).toHaveValue('FA2026/0012');
  await userEvent.keyboard('{Escape}');
  expect((await cancelled).wasCancelled).toBe(true);
  expect(postSequence).not.toHaveBeenCalled();

  for (const keys of ['{Control>}{Enter}{/Control}', '{Alt>}d{/Alt}']) {
    const answer = open();
    await expect.element(number).toHaveValue('FA2026/0012');
    await userEvent.keyboard(keys);
    expect((await answer).output).toBe('FA2026/0013');
  }
  expect([vi.mocked(fetchSequence).mock.calls[0]?.[5], written()]).toEqual([true, []]);
});

test('a number that is there stays until it is changed; a typed one moves the series on', async () => {
  const same = open('FA2025/0007');
  await expect.element(serial).toHaveValue('7');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  expect((await same).output).toBe('FA2025/0007');
  expect([vi.mocked(fetchSequence).mock.calls, written()]).toEqual([[], []]);

  const typed = open('FA2026/0007');
  await expect.element(serial).toHaveValue('7');
  await userEvent.keyboard('{Alt>}p{/Alt}2x');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(page.getByText('poradové číslo musí byť číselný údaj')).toBeVisible();
  await userEvent.keyboard('{Backspace}0{Control>}{Enter}{/Control}');
  expect((await typed).output).toBe('FA2026/0020');
  expect(written()).toEqual([[20, true]]);

  const later = open('FA2027/0001'); // the document is of 2026
  await expect.element(number).toHaveValue('FA2026/0012');
  await userEvent.keyboard('{Escape}');
  await later;

  const emptied = open('FA2026/0007');
  await serial.fill('');
  await expect.element(number).toHaveValue('FA2026/0012');
  await userEvent.keyboard('{Alt>}n{/Alt}');
  expect((await emptied).wasCancelled).toBe(true);
  expect(written().at(-1)).toEqual([12, false]);
});
