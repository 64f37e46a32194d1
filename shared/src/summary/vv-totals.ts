import { toDecimal } from '../clever-utils/texts.ts';
import { formatDate } from '../dates.ts';
import { codeOf, idOf, sectionsIn, textIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

interface Total {
  readonly body: number;
  readonly cena: number;
  readonly count: number;
}
type Totals = Record<string, Total>;

const numberIn = (value: unknown) => toDecimal(value as string, 0) || 0;

/** What was done in the open entry, today, on the last day of a visit and this month: points, price and count of each procedure. */
export default (({ entries, stateInfo: { dToday, dMonth, dLastHr, currentPatientSession } }) => {
  const totals = { hr: {} as Totals, month: {} as Totals, today: {} as Totals, lastVisit: {} as Totals };
  const procedures = sectionsIn(entries, 'vv').filter(({ section }) => codeOf(section));
  for (const { entry, section } of procedures) {
    const day = formatDate(new Date(entry.time), 'YYYYMMDD');
    const counted = [
      idOf(entry) === currentPatientSession && totals.hr,
      `${day.slice(0, 4)}/${day.slice(4, 6)}` === dMonth && totals.month,
      day === dToday && totals.today,
      day === dLastHr && totals.lastVisit,
    ];
    const { propBody, propCena } = section.value?.id?.props ?? {};
    const count = numberIn(textIn(section, 'count'));
    const code = codeOf(section);
    for (const total of counted) {
      if (!total) continue;
      const { body = 0, cena = 0, count: before = 0 } = total[code] ?? {};
      total[code] = { body: body + numberIn(propBody) * count, cena: cena + numberIn(propCena) * count, count: before + count };
    }
  }
  return procedures.length > 0 ? { value: { ...totals, hr: currentPatientSession ? totals.hr : false } } : undefined;
}) satisfies SummaryCollector;
