import type { DekurzSectionRecord } from 'shared/entry-json';
import { vaccineOf } from 'shared/vaccines';
import { expect, test } from 'vitest';

// Vaccinations in capitals, vaccines in small letters.
test.each([
  ['CHR chr COV cov', 'CHR:chr COV:cov'],
  ['CHR COV chr cov', 'CHR:chr COV:cov'], // both kinds first, then both vials
  ['chr CHR cov COV', 'CHR:chr COV:cov'],
  ['D T P IPV VHB HIB IPO hexa ipo', 'D:hexa T:hexa P:hexa IPV:hexa VHB:hexa HIB:hexa IPO:ipo'],
  ['ipo IPO priorix MO M R', 'IPO:ipo MO:priorix M:priorix R:priorix'],
  ['COV CHR chr', 'COV: CHR:chr'],
  ['CHR COV IPO chr ipo', 'CHR: COV: IPO:'],
  ['D T P one two', 'D: T: P:'],
  ['CHR chr COV', 'CHR:chr COV:'],
  ['CHR _ chr', 'CHR:chr :'], // begun and given up
])('written down as %s', (written, expected) => {
  const sections = written
    .split(' ')
    .map(
      (id, order): DekurzSectionRecord => ({ id: order, order, props: {}, value: { id: { value: id.replace('_', ''), props: { id } } } }),
    );
  const named = ({ value }: DekurzSectionRecord) => value.id?.value ?? '';
  const oc = sections.filter((each) => named(each) === named(each).toUpperCase());
  const ol = sections.filter((each) => !oc.includes(each));
  const found = oc.map((shot) => {
    const vaccine = vaccineOf({ oc, ol }, shot);
    return `${named(shot)}:${vaccine ? named(vaccine) : ''}`;
  });
  expect(found.join(' ')).toBe(expected);
});
