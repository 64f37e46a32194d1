import { toDecimal } from '../clever-utils/texts.ts';
import { codeOf, idOf, sectionsIn, textIn } from './_collectors.ts';
import type { SummaryCollector } from './run.ts';

/** A package of services as the patient's log holds it. */
interface SoldPackage {
  readonly id?: { readonly _?: { readonly value?: string; readonly vv?: Readonly<Record<string, number>> } };
  readonly expiry?: string | null;
}
interface LogItem {
  readonly s: string;
  readonly d: string;
  readonly section?: readonly SoldPackage[];
}

interface Left {
  readonly total: number;
  count: number;
  /** The entries that used some of it. */
  readonly log: (string | null)[];
}

/** What is left of the packages of services that the patient has bought. */
export default (({ summary, entries }) => {
  const log = (summary['@my']?.balikLog ?? []) as readonly LogItem[];
  const packages = log
    .filter(({ s }) => s === 'balik')
    .flatMap(({ d, section = [] }) =>
      section.map((sold) => {
        const content = Object.entries(sold.id?._?.vv ?? {});
        const vvMap = Object.fromEntries(content.map(([code, count]): [string, Left] => [code, { count, total: count, log: [] }]));
        return { key: `${d}|${sold.id?._?.value ?? ''}`, d, section: sold, vvMap };
      }),
    );
  if (packages.length === 0) return undefined;
  for (const { entry, section } of sectionsIn(entries, 'vv')) {
    const code = codeOf(section);
    const valid = packages.filter(({ d, section: { expiry }, vvMap }) => vvMap[code] && d < entry.time && (!expiry || expiry > entry.time));
    const used = (valid.find(({ vvMap }) => vvMap[code]?.count) ?? valid[0])?.vvMap[code];
    if (!used) continue;
    used.count = Math.max(0, used.count - (toDecimal(textIn(section, 'count'), 0) || 0));
    used.log.push(idOf(entry));
  }
  return Object.fromEntries(packages.map(({ key, section, vvMap }) => [key, { section, vvMap }]));
}) satisfies SummaryCollector;
