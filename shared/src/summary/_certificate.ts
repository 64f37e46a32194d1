import { chosen, idOf, isoOf, sectionsIn, textIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

/** Certificates of a kind that the patient was given, the latest first: what one says he is fit for, and the section for a new one. */
export const certificates =
  (code: string, fitness: string): SummaryCollector =>
  ({ entries }) => {
    const items = sectionsIn(entries, code).map(({ entry, section }) => {
      const time = isoOf(chosen(section, 'datum') || entry.time);
      return { time, value: textIn(section, fitness), hrId: idOf(entry), appendSection: code };
    });
    return items.length > 0 ? items.reverse() : undefined;
  };
