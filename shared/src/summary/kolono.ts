import { chosen, idOf, isoOf, sectionsIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

export const isColonoscopy = (type: unknown): boolean => String(type ?? '').toUpperCase() === 'KOLONO';

/** The latest colonoscopy. */
export default (({ entries }) => {
  const found = sectionsIn(entries, 'pv').findLast(({ section }) => isColonoscopy(chosen(section, 'typ')));
  if (!found) return undefined;
  const d = isoOf(chosen(found.section, 'date') || found.entry.time);
  return [{ hrId: idOf(found.entry), d, time: d, hrPreview: { pv: [found.section] }, data: {} }];
}) satisfies SummaryCollector;
