import { idOf, sectionsIn, textIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

/** People around the patient, the latest first; of one written down again only what was written last. */
export default (({ entries }) => {
  const found = new Map(
    sectionsIn(entries, 'ko').map(({ entry, section }) => [
      `${textIn(section, 'typ')}|${textIn(section, 'meno')}`,
      { time: entry.time, data: section, hrId: idOf(entry) },
    ]),
  );
  return found.size > 0 ? [...found.values()].reverse() : undefined;
}) satisfies SummaryCollector;
