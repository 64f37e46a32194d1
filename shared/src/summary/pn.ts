import { chosen, isoOf, sectionsIn, sourceOf, textIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

/** Sick leaves on paper that go on. */
export default (({ entries }) => {
  const now = new Date().toISOString();
  const ended = sectionsIn(entries, 'xpn')
    .filter(({ section, entry }) => isoOf(chosen(section, 'date') || entry.time) <= now)
    .map(({ section }) => textIn(section, 'id'));
  const items = sectionsIn(entries, 'pn').flatMap((placed) => {
    const pnCislo = textIn(placed.section, 'id');
    if (ended.includes(pnCislo)) return [];
    const source = sourceOf(placed);
    return [{ d: isoOf(chosen(placed.section, 'date') || placed.entry.time), hrId: source.hrId, data: { tag: 'pn', pnCislo, ...source } }];
  });
  return items.length > 0 ? items.reverse() : undefined;
}) satisfies SummaryCollector;
