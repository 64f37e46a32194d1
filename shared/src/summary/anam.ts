import type { DekurzJSON } from '../entry-json.ts';
import { sectionsIn, textIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

/** Anamneses that hold for longer than a visit. */
const CODES = ['aa', 'oa', 'ra', 'la', 'sa', 'ga', 'ua', 'gna', 'da', 'ca', 'ea'];

/** The latest anamnesis of each kind, as an entry holds them. */
export default (({ entries }) => {
  const found: DekurzJSON = {};
  for (const code of CODES) {
    const last = sectionsIn(entries, code).findLast(({ section }) =>
      Object.keys(section.value ?? {}).some((name) => textIn(section, name).trim()),
    );
    if (last) found[code] = [last.section];
  }
  return Object.keys(found).length > 0 ? found : undefined;
}) satisfies SummaryCollector;
