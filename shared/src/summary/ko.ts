import type { DekurzSectionRecord } from '../entry-json.ts';
import { idOf, sectionsIn, textIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

const whoIs = (section: DekurzSectionRecord) => `${textIn(section, 'typ')}|${textIn(section, 'meno')}`;

/** People around the patient, the latest first; of one written down again only what was written last. */
export default (({ entries }) => {
  const written = sectionsIn(entries, 'ko').reverse();
  const people = written.filter(({ section }, at) => written.findIndex((each) => whoIs(each.section) === whoIs(section)) === at);
  return people.length > 0 ? people.map(({ entry, section }) => ({ time: entry.time, data: section, hrId: idOf(entry) })) : undefined;
}) satisfies SummaryCollector;
