/*
 * Turns codes and plain values into entry sections, each a tuple of a section code and its fields.
 * Codes and drugs once found are kept, so later sections share the same item. A code, drug or name
 * that the lists lack throws instead of leaving a gap. The returned functions work through
 * closures and build on one another, while the date helpers supply the working days and noon times
 * that sections and entries carry.
 */
import { isFreeDay } from 'shared/calendar-helper';
import { moveDate, startOf } from 'shared/dates';
import type { SearchItem } from 'shared/search-result';
import type { CodeLists } from '#code-lists';
import type { Written } from '#demo/entry-builder';
import { LAB_TESTS } from '#demo/visits';

/** The day that many days ago; for a free one the last working day before it. */
export function workday(daysAgo: number): Date {
  let day = moveDate(startOf(new Date(), 'day'), -daysAgo, 'd');
  // Runs of free days are walked back one by one, so two close values of `daysAgo` can give the
  // same day but never change places.
  while (isFreeDay(day)) day = moveDate(day, -1, 'd');
  return day;
}

/** The day of a moment, as fields for dates keep it. */
export const noonOf = (time: Date): Date => moveDate(startOf(time, 'day'), 12, 'h');

/** Sections with codes of the demo practice's lists. */
export function sectionWriter(codeLists: CodeLists) {
  const items = new Map<string, SearchItem>();
  const find = (list: string, code: string): SearchItem => {
    const key = `${list}/${code}`;
    const item = items.get(key) ?? codeLists.find(list, code);
    if (!item) throw new Error(`the code lists have no ${key}`);
    items.set(key, item);
    return item;
  };
  const paidDrugs = codeLists.all('liek').filter(({ payloadSlim }) => payloadSlim?.props?.kat === 1);
  const drugs = new Map<string, SearchItem>();
  /** One of the products that the insurer pays; not always by the same maker. */
  const drug = (atc: string): SearchItem => {
    const known = drugs.get(atc);
    if (known) return known;
    const products = paidDrugs.filter(({ payloadSlim }) => payloadSlim?.ids?.atc === atc);
    // The last two digits of the group pick the product: J07CA09 gives 9 × 7 = 63, which among 10
    // products is index 3. With no products the remainder is NaN, nothing is found and the next
    // line throws.
    const found = products[(Number.parseInt(atc.slice(-2), 10) * 7) % products.length];
    if (!found) throw new Error(`the code lists have no drug of the group ${atc}`);
    drugs.set(atc, found);
    return found;
  };
  const aids = codeLists.all('pomocka');
  const doctors = codeLists.all('lekar');
  const named = (list: readonly SearchItem[], beginning: string): SearchItem => {
    // The text may stand anywhere in the name or subtitle, and the first match in list order wins.
    const found = list.find(({ displayName, displaySubtitle }) => `${displayName}|${displaySubtitle}`.includes(beginning));
    if (!found) throw new Error(`the code lists have no "${beginning}"`);
    return found;
  };

  /** A result as the laboratory sends it, marked when it is out of range. */
  const result = ({ id, code, range: [low, high], decimals }: (typeof LAB_TESTS)[number], value: number): Written => {
    const write = (number: number) => String(number).replace('.', ',');
    const { displayName, payloadSlim } = find('labvys', code);
    const test = {
      value: `[${id}] ${displayName}`,
      ids: { id: code, classid: 'labvys' },
      props: { labTestId: id, u: payloadSlim?.props?.u },
    };
    // Compares the value before rounding; one equal to either limit counts as in range.
    const rank = { value: value > high ? '+' : value < low ? '-' : '', props: { refMin: write(low), refMax: write(high) } };
    return ['lv', { id: test, value: value.toFixed(decimals).replace('.', ','), rank }];
  };

  // `more` is spread last and can replace the defaults, as in `r` and `pp`.
  const vaccine = (atc: string, more: Written[1] = {}): Written => [
    'ol',
    { id: drug(atc), qty: 1, mu: find('merjednotka', 'DAV'), ...more },
  ];

  return {
    find,
    vaccine,
    vd: (code: string, text = ''): Written => ['vd', { id: find('diagnoza', code), ...(text && { text }) }],
    vv: (code: string, count = 1): Written => ['vv', { id: find('vykon', code), count }],
    r: (atc: string, schedule: string, more: Written[1] = {}): Written => {
      const id = drug(atc);
      return ['r', { id, schedule, qty: 1, payoff: Number(id.payloadSlim?.props?.dpl ?? 0), ...more }];
    },
    pp: (name: string, more: Written[1] = {}): Written => ['pp', { id: named(aids, name), qty: 1, mu: 'bal', ...more }],
    /** A vaccination: against what, which dose of how many, and the vaccine. */
    vaccination: (illnesses: string, [dose, of]: readonly [number, number], atc: string, batch: string, time: Date): Written[] => [
      ...illnesses.split(' ').map(
        (illness): Written => [
          'oc',
          {
            id: find('ockovanie', illness),
            datum: time,
            typ: find('octyp', dose > of ? '2' : '1'),
            pocet: of,
            davka: dose,
            posledna: Number(dose >= of),
          },
        ],
      ),
      vaccine(atc, { sn: batch }),
    ],
    /** A specialist by his field, such as "kardiológia". */
    specialist: (field: string): SearchItem => named(doctors, field),
    // One heading section, then the values in the order given; an id that LAB_TESTS lacks adds
    // nothing.
    results: (time: Date, values: Readonly<Record<string, number>>): Written[] => [
      ['b-lv', { date: noonOf(time), lab: 'Laboratórium Trnava' }],
      ...Object.entries(values).flatMap(([id, value]) => LAB_TESTS.filter((test) => test.id === id).map((test) => result(test, value))),
    ],
  };
}
export type SectionWriter = ReturnType<typeof sectionWriter>;

/**
 * Height is in centimetres: 98.2 kg at 178 cm gives 98.2 / 3.1684, rounded to 30.99.
 */
export const measuredBody = (weight: number, height: number): Written[1] => ({
  weight,
  height,
  bmi: Math.round((weight / (height / 100) ** 2) * 100) / 100,
});
