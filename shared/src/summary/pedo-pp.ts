import type { DateUnit } from '../dates.ts';
import { formatDate, moveDate } from '../dates.ts';
import { decideOnRules, proceduresOnly, type ScheduleRow } from './_time-line.ts';

const check = (from: number | null, to: number, format: DateUnit, ...procedures: string[]): ScheduleRow => ({
  window: [from === null ? null : { targetValue: from, format }, { targetValue: to, format }],
  children: procedures.map((id) => ({ type: 'vv', id })),
});

const atSixteen = check(16, 17, 'Y', '149d', '159b');
const atEighteen = check(18, 19, 'Y', '149d', '159b');

const rows: readonly ScheduleRow[] = [
  check(null, 14, 'd', '142'),
  check(15, 28, 'd', '143'),
  check(4, 7, 'w', '143a'),
  check(8, 11, 'w', '144'),
  check(3, 4, 'M', '145'),
  check(5, 6, 'M', '145a'),
  check(7, 8, 'M', '146'),
  check(9, 10, 'M', '146a'),
  check(11, 12, 'M', '146b', '159b'),
  check(14, 18, 'M', '146c'),
  check(2, 3, 'Y', '148'),
  check(4, 5, 'Y', '148a'),
  check(5, 7, 'Y', '148b'),
  check(8, 9, 'Y', '148c'),
  check(10, 11, 'Y', '149'),
  check(12, 13, 'Y', '149a'),
  check(14, 15, 'Y', '149b'),
  atSixteen,
  atEighteen,
];

const PREVENTION = 'Z001';
const procedures = [...new Set(rows.flatMap(({ children }) => children.map(({ id }) => id)))];

/** The preventive checks of children and adolescents. */
export default decideOnRules({
  rows,
  $considerFacts: proceduresOnly({ vdKod: PREVENTION, vvKod: procedures }),
  templateFact: (row, _, { birthDate }) => {
    const grownUp = formatDate(moveDate(new Date(birthDate ?? ''), 18, 'Y'), 'YYYY-MM-DD');
    // One procedure stands for the check at sixteen and for that at eighteen.
    const days = {
      ...(row === atSixteen && { d: (d: string) => d < grownUp }),
      ...(row === atEighteen && { d: (d: string) => d >= grownUp }),
    };
    return proceduresOnly({ vdKod: PREVENTION, vvKod: row.children[0]?.id, ...days });
  },
  templateBlock: ({ children }) => [{ type: 'vd', id: 'Z00.1' }, ...children],
});
