import { type DekurzJSON, type DekurzSectionRecord, sectionsOf } from './entry-json.ts';
import { codeOf, textIn } from './summary/_collectors.ts';

/** Illnesses against which one vaccine protects: each is written down by itself, and the vaccine once for all of them. */
const COMBINED = [
  ['D', 'T', 'P', 'IPV', 'VHB', 'HIB'],
  ['MO', 'M', 'R', 'VAR'],
  ['VHA', 'VHB'],
];

/** The vaccinations of an entry. One that doesn't say against what was begun and given up. */
export const vaccinationsIn = ({ oc }: DekurzJSON): readonly DekurzSectionRecord[] =>
  sectionsOf(oc).filter((each) => textIn(each, 'id').trim());

/** Vaccinations for which one vaccine may have been enough, together. */
function byVaccine(shots: readonly DekurzSectionRecord[]): readonly (readonly DekurzSectionRecord[])[] {
  const groups: DekurzSectionRecord[][] = [];
  for (const shot of shots) {
    const last = groups.at(-1);
    if (last && COMBINED.some((illnesses) => [...last, shot].every((each) => illnesses.includes(codeOf(each))))) last.push(shot);
    else groups.push([shot]);
  }
  return groups;
}

/**
 * What a vaccination of an entry was done with. Who is vaccinated twice in one visit may have each vaccine behind its vaccination, or both
 * behind both, in the same order. Where that can't be told there is none: another one's name and batch would be worse.
 */
export function vaccineOf(data: DekurzJSON, { order }: DekurzSectionRecord): DekurzSectionRecord | undefined {
  const all = sectionsOf(data.ol);
  const isVaccine = (section: DekurzSectionRecord | undefined) => all.some((each) => each === section);
  // Read from each vaccine to what it was for: upwards, unless somebody writes the vaccine first.
  const written = [...vaccinationsIn(data), ...all].sort((one, other) => other.order - one.order);
  if (!isVaccine(written[0]) && isVaccine(written.at(-1))) written.reverse();

  const at = written.findIndex((each) => each.order === order);
  const last = written.findLastIndex((each, index) => index < at && isVaccine(each));
  const end = written.findIndex((each, index) => index > at && isVaccine(each));
  const first = written.findLastIndex((each, index) => index < last && !isVaccine(each)) + 1;
  const shots = written.slice(last + 1, end < 0 ? undefined : end);
  const vaccines = written.slice(first, last + 1);
  const groups = shots.length === vaccines.length ? shots.map((shot) => [shot]) : byVaccine(shots);
  const place = groups.findIndex((group) => group.some((each) => each.order === order));
  return vaccines.length === 1 || vaccines.length === groups.length ? vaccines[place] : undefined;
}
