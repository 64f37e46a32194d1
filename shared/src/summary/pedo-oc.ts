import { formatDate } from '../dates.ts';
import { decideOnRules, type ScheduleRow } from './_time-line.ts';

const NAMES = {
  D: 'Diftéria',
  T: 'Tetanus',
  P: 'Pertussis',
  IPV: 'Poliomyelitis',
  VHB: 'Vírusová hepatitída B',
  HIB: 'Hemofilové invazívne infekcie',
  IPO: 'Invazívne pneumokokové ochorenia',
  MO: 'Morbilli',
  M: 'Mumps',
  R: 'Rubeola',
} as const;
type Vaccine = keyof typeof NAMES;

/** The vaccines that a child's schedule knows. */
export const vaccines = Object.keys(NAMES) as readonly Vaccine[];

const first: readonly Vaccine[] = ['D', 'T', 'P', 'IPV', 'VHB', 'HIB', 'IPO'];
const boosted: readonly Vaccine[] = ['D', 'T', 'P', 'IPV'];
const viral: readonly Vaccine[] = ['MO', 'M', 'R'];

const doses = (from: number, to: number, dose: string, given: readonly Vaccine[]): ScheduleRow[] =>
  given.map((id) => ({
    window: [
      { targetValue: from, format: 'M' },
      { targetValue: to, format: 'M' },
    ],
    children: [{ type: 'oc', id }],
    tooltip: `${NAMES[id]} ${dose}`,
  }));

const secondAtFive = doses(60, 72, 'II. dávka', viral);
const secondAtEleven = doses(132, 144, 'II. dávka', viral);

const vaccineOf = ({ children }: ScheduleRow) => children[0]?.id ?? '';

/** The compulsory vaccinations of childhood. */
export default decideOnRules({
  rows: [
    ...doses(3, 4, 'I. dávka (základné očkovanie)', first),
    ...doses(5, 6, 'II. dávka (základné očkovanie)', first),
    ...doses(11, 12, 'III. dávka (základné očkovanie)', first),
    ...doses(15, 18, 'I. dávka', viral),
    ...secondAtFive,
    ...doses(72, 84, 'preočkovanie', boosted),
    ...secondAtEleven,
    ...doses(156, 168, 'preočkovanie', boosted),
  ],
  templateFact: (row, { interval: [from, to] }) => {
    const isWithin = (d: unknown) => {
      const day = formatDate(new Date(String(d)), 'YYYY-MM-DD');
      return from <= day && day <= to;
    };
    return { $arrayId: `oc-${vaccineOf(row)}`, $conditions: { 'data.type': vaccineOf(row), 'data.d': isWithin } };
  },
  templateBlock: ({ children }) => children,
  // Older children get the second dose at eleven, but nobody gets it twice.
  isNeeded: (row, done) =>
    !secondAtEleven.includes(row) || !done.some((each) => secondAtFive.includes(each) && vaccineOf(each) === vaccineOf(row)),
  groupId: ({ block, futureBlock }) => (block?.data?.type as string | undefined) ?? futureBlock?.at(-1)?.id,
});
