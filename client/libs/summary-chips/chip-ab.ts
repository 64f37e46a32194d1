import { dateDifference, formatDate, parseDate } from 'shared/dates';
import type { SummaryFact } from 'shared/summary-utils';
import type { ChipKind } from './chip.ts';

type Values = Readonly<Record<string, unknown>>;

/** Title, letter, and the fields: state, dose, since when, abstinent since when, note. */
const KINDS = [
  ['Alkohol', 'A', 'alkohol', 'alkdavka', 'alkdlzka', 'alkexdate', 'alkpoznamka'],
  ['Fajčenie', 'F', 'fajciar', 'cigariet', 'fajciardlzka', 'fajciarexdate', 'fajciarpoznamka'],
  ['Drogy', 'D', 'drogy', 'drogydavka', 'drogydlzka', 'drogyexdate', 'drogypoznamka'],
  ['Káva', 'K', 'kava', 'kavadavka', 'kavadlzka', 'kavaexdate', 'kavapoznamka'],
] as const;

const dateOf = (value: unknown): Date | null => {
  const text = String(value ?? '');
  if (!text) return null;
  return text[2] === '.' ? parseDate(text, 'DD.MM.YYYY') : new Date(text);
};
const month = (date: Date | null) => (date ? formatDate(date, 'YY/MM') : '');

function wordsOf(state: number, dose: unknown, since: Date | null, abstinent: Date | null): string {
  if (state === 1) return `od ${month(since)}, množstvo ${dose || '---'}`;
  if (state === 2) {
    const until = abstinent ? `, abstinuje od ${month(abstinent)} (${dateDifference(new Date(), abstinent, 'Y')})` : '';
    return `od ${month(since)}, množstvo ${dose || ''}${until}`;
  }
  return { '-1': 'neznáme', 0: 'nie', 3: 'príležitostne' }[String(state)] ?? '';
}

/** What the patient abuses: a letter and a figure for each, marked where it goes on. */
export const abuseChip: ChipKind = {
  buildChip: (chip) => {
    const [fact] = (chip.items[0]?.data as unknown as readonly SummaryFact[] | undefined) ?? [];
    const values: Values = fact?.data ?? {};
    const told = KINDS.flatMap(([title, letter, stateField, dose, since, abstinent, note]) => {
      const given = values[stateField];
      if (given === undefined || given === null || given === '') return [];
      const state = Number(given);
      const severity = state === 1 && letter !== 'K' ? 'sev-3' : '';
      const words = wordsOf(state, values[dose], dateOf(values[since]), dateOf(values[abstinent]));
      return [
        {
          value: `<span class="${severity}">${letter}${state < 0 ? '?' : state} </span>`,
          html: `<p>${title}: ${words}<br>${values[note] || ''}</p>`,
        },
      ];
    });
    return { ...chip, label: 'Abúzy', value: told.map(({ value }) => value).join(''), html: told.map(({ html }) => html).join('') };
  },
};
