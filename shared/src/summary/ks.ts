import { chosen, idOf, sectionsIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

/** The blood group. */
export default (({ entries }) => {
  const last = sectionsIn(entries, 'ks').findLast(({ section }) => chosen(section, 'typ'));
  return last && { typ: chosen(last.section, 'typ'), rh: chosen(last.section, 'rh') ?? '', d: last.entry.time, hrId: idOf(last.entry) };
}) satisfies SummaryCollector;
