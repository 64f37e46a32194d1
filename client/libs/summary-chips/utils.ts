import { isMissing, toNumber } from 'shared/cleverUtils';
import { dateDifference, formatDate, moveDate, startOf } from 'shared/dates';
import { dispatch } from '#libs/store';
import { sagaShowChipDetailDialog } from '#reducers/patient';
import type { Chip, ChipItem, Severity } from './chip.ts';

/** "---" stands for something that never happened. */
export function d2str({ d, t }: ChipItem, format = 'DD.MM.YY'): string {
  if (!d) return '';
  return d === '---' ? '--- ' : `${formatDate(new Date(d), t ? `${format} HH:mm` : format)} `;
}

export const written = (d: string | null | undefined, format = 'DD.MM.YY'): string => (d ? formatDate(new Date(d), format) : '');

/** Days are counted, not hours: what began yesterday at noon has gone on for a day this morning. */
export const daysSince = (d: string): number => Math.max(0, dateDifference(startOf(new Date(), 'd'), startOf(new Date(d), 'd'), 'd'));

/** An event with its day, its time and what it is about, as it stands out by its priority. */
export function labelEventPopup({ d, t, title = '' }: ChipItem, priority = 0): string {
  const label = [written(d, 'DD.MM.YYYY'), written(t, 'HH:mm'), title].filter(Boolean).join(' ');
  if (priority < 10) return label;
  return priority < 20 ? `<b>${label}</b>` : `<b><u>${label}</u></b>`;
}

export const labelEventGeneral = (item: ChipItem): string => `${item.text || item.title || ''} (${written(item.d)})`;

/** The number of the first range that holds the value; a range ends before its second figure. */
export function severityByNumberRange(
  value: unknown,
  ranges: Readonly<Record<number, readonly [min: number, max: number]>>,
): number | undefined {
  const number = isMissing(value) ? Number.NaN : toNumber(value);
  const found = Object.entries(ranges).find(([, [min, max]]) => number >= min && number < max);
  return found && Number(found[0]);
}

/** What is past is urgent, what comes within a month is near. */
export function calcSeverityByDate(item: ChipItem & { readonly dNext?: string; readonly dLast?: string }): Severity | undefined {
  const isCheck = item.data?.tag === 'event:PP';
  if (!item.d) return item.severity;
  if (isCheck && item.dLast && !item.dNext) return 2;
  const date = new Date((isCheck && item.dNext) || item.d);
  if (date < new Date()) return 3;
  return date < moveDate(new Date(), 1, 'M') ? 2 : item.severity;
}

/** Shows in full what a chip or an item says. */
export function doShowChipDialog({
  html,
  label,
  labelDlg,
  items,
}: Pick<Chip, 'html' | 'labelDlg'> & { readonly label?: string | undefined; readonly items?: Chip['items'] }): void {
  if (!html) return;
  const own = items?.some((item) => item.html) ? items : [{ html }];
  dispatch(sagaShowChipDetailDialog({ title: labelDlg || label || '', items: own }));
}
