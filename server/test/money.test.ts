import { hrModes, isCounted } from 'shared/cs/entries';
import { discountOn } from 'shared/discount';
import { type DekurzJSON, sectionsOf } from 'shared/entry-json';
import { prepaidIn, type UsedPackage } from 'shared/packages';
import { calculatePatientSummary, stateInfoOf } from 'shared/patient-summary';
import { chargesIn, deductionsFrom, totalOf } from 'shared/payers';
import type { HrDocument } from 'shared/records';
import { test } from 'vitest';
import { type Batch, batchesOf } from '#month-batches';
import { carryEntry } from '#stored-entries';
import { randomFrom } from '../../shared/test/random.ts';
import { closingFor, manyMonths, practiceOf } from './random-months.ts';

// A random month of three doctors: visits with discounts, drugs and packages of services, some of them corrected later or copied to coming
// days. What everybody owes for it is reckoned here by itself, from what was done, and compared to the cent with papers, what is left of
// packages, the month's batches, each doctor's share, and the invoices.

const ICO = '11111111';
const DOCTORS = ['A1@P1', 'A2@P1', 'A3@P1'];
const INSURERS = ['24', '25', '27'];
const EMPLOYERS = ['Autoservis Rýchly, s.r.o.', 'Pekáreň & syn'];

interface Price {
  readonly price: number;
  /** Insurers pay for it, some at a price of their own. */
  readonly points?: number;
  readonly own?: Readonly<Record<string, number>>;
  readonly office?: string;
}
/** What the practice asks for, in cents. */
const PRICES: Readonly<Record<string, Price>> = {
  '60': { price: 1375, points: 250, own: { 24: 1430, 25: 1348, 27: 1403 } },
  '250b': { price: 200, points: 40, own: { 24: 208, 25: 196 } },
  '5702': { price: 500, points: 100, own: { 25: 490 } },
  '71': { price: 200, points: 40, office: 'soc' },
  KONZ: { price: 5490 },
  MEZO: { price: 11950 },
  LASER: { price: 3333 },
  ODPIS: { price: 5 },
  RADA: { price: 0 },
};
const PACKAGES: Readonly<Record<string, { readonly price: number; readonly holds: Readonly<Record<string, number>> }>> = {
  laser: { price: 8000, holds: { LASER: 3 } },
  krasa: { price: 25000, holds: { MEZO: 2, KONZ: 1 } },
  odber: { price: 1590, holds: { '250b': 2, KONZ: 1 } },
};
const DRUGS = [
  { insurer: 420, patient: 0 },
  { insurer: 1733, patient: 250 },
  { insurer: 0, patient: 6140 },
];

interface Item {
  readonly code: string;
  readonly count: number;
}
interface Visit {
  readonly id: string;
  readonly patient: string;
  readonly doctor: string;
  readonly time: string;
  billTo: string;
  state: 'open' | 'closed' | 'cancelled';
  items: readonly Item[];
  employer: string;
  readonly discount: { readonly part: number; readonly sum: number };
  readonly drug?: (typeof DRUGS)[number] & { readonly isApart: boolean };
  readonly sells?: string;
  /** The last day on which that package can be used. */
  readonly until?: string;
  /** The visit whose package ends here. */
  readonly ends?: Visit;
  readonly isOffer: boolean;
}

// --- Who owes what --------------------------------------------------------------------------------------------------------

/** An office pays for what is its own, else who has ordered the visit, else the insurer for what it covers. */
function payerOf({ code }: Item, { billTo, employer }: Visit): readonly [payer: string, cents: number] {
  const { points, price, own = {}, office } = PRICES[code] as Price;
  if (office) return [office, price];
  if (employer) return [employer, price];
  return points && billTo !== '0' ? [billTo, own[billTo] ?? price] : ['patient', price];
}

const dayOf = (time: string) => time.slice(0, 10);

/** What is left of a patient's packages, and how much of each item they have paid: his visits use them up in their order. */
function packagesOf(visits: readonly Visit[]) {
  const inOrder = visits
    .filter(({ state, isOffer }) => state !== 'cancelled' && !isOffer)
    .sort((one, other) => (one.time < other.time ? -1 : 1));
  const all = inOrder.flatMap((visit) => {
    const end = inOrder.find(({ ends }) => ends?.id === visit.id)?.time;
    const holdsAt = (time: string) =>
      dayOf(visit.time) <= dayOf(time) && !(end && end <= time) && !(visit.until && visit.until < dayOf(time));
    return visit.sells ? { visit, holdsAt, left: { ...PACKAGES[visit.sells]?.holds } as Record<string, number> } : [];
  });
  const paid = new Map<Item, number>();
  for (const visit of inOrder)
    for (const item of visit.items) {
      const [payer] = payerOf(item, visit);
      let rest = payer === 'patient' || INSURERS.includes(payer) ? item.count : 0;
      for (const { left } of all.filter(({ holdsAt }) => holdsAt(visit.time))) {
        const taken = Math.min(rest, left[item.code] ?? 0);
        if (taken) left[item.code] = (left[item.code] ?? 0) - taken;
        rest -= taken;
        paid.set(item, (paid.get(item) ?? 0) + taken);
      }
    }
  return { all, paid };
}

type Sums = readonly (readonly [name: string, sum: number])[];
const sumOf = (sums: Sums, wanted: string) => sums.reduce((all, [name, sum]) => all + (name === wanted ? sum : 0), 0);
/** What there is of each, without those of which there is nothing. */
const totals = (sums: Sums): Sums =>
  [...new Set(sums.map(([name]) => name))].sort().flatMap((name) => (sumOf(sums, name) ? [[name, sumOf(sums, name)] as const] : []));

/** What a visit brings from each payer. Who has ordered it, or else the patient, has the discount, and pays for packages and drugs. */
function billOf(visit: Visit, paid = new Map<Item, number>()): Sums {
  const { billTo, discount, drug, employer, items, sells } = visit;
  const own = employer || 'patient';
  const insurer = employer || billTo === '0' ? own : `${billTo}${drug?.isApart ? '-osobitne' : ''}`;
  const bill: Sums = [
    ...items.map((item) => {
      const [payer, price] = payerOf(item, visit);
      return [payer, price * (item.count - (payer === 'patient' ? (paid.get(item) ?? 0) : 0))] as const;
    }),
    ...(drug
      ? ([
          [insurer, drug.insurer],
          [own, drug.patient],
        ] as const)
      : []),
    ...(sells && !employer ? [['patient', PACKAGES[sells]?.price ?? 0] as const] : []),
  ];
  const asked = sumOf(bill, own);
  return [...bill, [own, -Math.min(asked, Math.round((asked * discount.part) / 100 + discount.sum))]];
}

/** What all but the patients owe. */
const owedFor = (visits: readonly Visit[]): Sums =>
  totals(
    visits
      .filter(({ state, isOffer }) => state === 'closed' && !isOffer)
      .flatMap((visit) => billOf(visit))
      .filter(([payer]) => payer !== 'patient'),
  );

// --- As the editor stores it ----------------------------------------------------------------------------------------------

function dataOf({ items, employer, discount, drug, sells, until, ends }: Visit): DekurzJSON {
  let order = 0;
  const section = (type: string, value: object) => ({ [type]: [{ id: ++order, order, props: { type }, value }] });
  const field = (value: unknown, props = {}) => ({ value: String(value), props });
  const amount = (cents: number) => field(cents / 100, { propValue: cents / 100 });
  const { price: asked = 0, holds = {} } = PACKAGES[sells ?? ''] ?? {};
  const propVv = Object.entries(holds)
    .map((pair) => pair.join('|'))
    .join();
  const expiry = until ? field(until, { propValue: `${until}T10:00:00.000Z` }) : field('');
  // First, so that they keep their places when the visit is corrected.
  const first = {
    ...(sells && section('balik', { id: field(sells, { propValue: sells, propPrice: asked / 100, propVv }), expiry })),
    ...section('vd', { id: field('Dg', { id: 'M54.5' }) }),
  };
  const performed = items.map(({ code, count }) => {
    const { price, points, own = {}, office } = PRICES[code] as Price;
    const its = Object.entries(own).map(([insurer, cents]) => [`propP${insurer}cena`, cents / 100]);
    const props = { id: code, propCena: price / 100, ...Object.fromEntries(its), propBody: points, propType: office };
    return section('vv', { id: field(code, props), count: field(count) }).vv;
  });
  return {
    ...first,
    vv: performed.flat(),
    ...(employer && section('odberatel', { id: field(employer.replace('&', '&amp;')) })),
    ...(drug &&
      section('pl', {
        ...{ id: field('liek', { id: 'L1' }), qty: field(2), dpl: amount(drug.patient), uhradazp: amount(drug.insurer) },
        ...(drug.isApart && { speci: field('áno', { propValue: 1 }) }),
      })),
    ...section('zlava', { p: field(discount.part, { propValue: discount.part }), price: amount(discount.sum) }),
    ...(ends && section('xbalik', { id: field(ends.sells, { propHrId: ends.id, propSectionId: 1 }) })),
  } as unknown as DekurzJSON;
}
const STATES = { open: 0, closed: 1, cancelled: 3 };

// --- The month ------------------------------------------------------------------------------------------------------------

const DAYS = 31;
const two = (number: number) => String(number).padStart(2, '0');
const at = (day: number, hour: number, minute: number, second: number) =>
  `2026-03-${two(day)}T${[hour, minute, second].map(two).join(':')}.000Z`;

async function live(seed: number): Promise<readonly string[]> {
  const { below, one } = randomFrom(seed);
  const cenniky = Object.fromEntries([...INSURERS, 'soc', ...EMPLOYERS].map((payer) => [payer, { fa_bez_poloziek: '0' }]));
  const { practice, months } = practiceOf({ [ICO]: DOCTORS }, { cenniky });
  const { db, records } = practice;
  const visits: Visit[] = [];
  const wrong: string[] = [];
  const compare = (what: string, got: unknown, expected: unknown, about: unknown = '') => {
    const [program, oracle] = [got, expected].map((value) => JSON.stringify(value));
    if (program !== oracle) wrong.push(`seed ${seed}, ${what}: ${program} in place of ${oracle} ${JSON.stringify(about)}`);
  };
  const save = (visit: Visit, data = dataOf(visit)) => {
    const { id, patient, doctor, time, billTo, state, isOffer } = visit;
    const entry = { patientId: patient, ownerId: doctor, time, billTo, state: STATES[state], summary: '', code: patient, data };
    const [next, options] = [
      { ...entry, type: isOffer ? 'promotion' : 'examination' },
      { spark: undefined, override: true },
    ];
    if (records.find('hr', id)) records.update('hr', id, next, options, (record) => record);
    else records.create('hr', { ...next, id }, options, (record) => record);
  };

  const patients = Array.from({ length: 5 }, (_, number) => ({ id: `p80010110${two(number)}`, billTo: one([...INSURERS, '0']) }));
  for (const { id, billTo } of patients)
    records.create('patient', { id, code: id.slice(1), rc: id.slice(1), billTo }, { spark: undefined, override: true }, (record) => record);
  for (let number = 0; number < 50; number++) {
    const { id: patient, billTo } = one(patients);
    const day = 1 + Math.floor((number / 50) * DAYS);
    const codes = new Set(Array.from({ length: 1 + below(3) }, () => one(Object.keys(PRICES))));
    const isOffer = below(20) === 0;
    const sells = !isOffer && below(5) === 0 ? one(Object.keys(PACKAGES)) : undefined;
    const sold = visits.filter((each) => each.sells && each.patient === patient && !visits.some(({ ends }) => ends === each));
    const visit: Visit = {
      ...{ id: `h${number}`, patient, isOffer, doctor: one(DOCTORS), time: at(day, 7 + below(8), below(60), number) },
      billTo: below(12) === 0 ? '0' : billTo,
      state: sells || below(16) ? 'closed' : 'cancelled',
      items: [...codes].map((code) => ({ code, count: below(4) ? 1 : 1 + below(4) })),
      employer: below(8) ? '' : one(EMPLOYERS),
      discount: below(5) ? { part: 0, sum: 0 } : one([5, 10, 15, 33].map((part) => ({ part, sum: 0 })).concat({ part: 0, sum: 333 })),
      ...(below(6) === 0 && { drug: { ...one(DRUGS), isApart: below(2) === 0 } }),
      ...(sells && { sells, ...(below(4) === 0 && { until: `2026-03-${two(Math.min(DAYS, day + 1 + below(12)))}` }) }),
      ...(!isOffer && sold.length > 0 && below(10) === 0 && { ends: one(sold) }),
    };
    visits.push(visit);
    save(visit);
  }

  const corrections: readonly ((visit: Visit) => Partial<Visit>)[] = [
    ({ billTo }) => ({ billTo: billTo === '0' ? '25' : one(['0', '24', '27']) }),
    ({ items }) => ({ items: [...items.filter(({ code }) => code !== 'ODPIS'), { code: 'ODPIS', count: 1 + below(9) }] }),
    ({ items }) => ({ items: items.slice(1) }),
    ({ employer }) => ({ employer: employer ? '' : one(EMPLOYERS) }),
  ];
  for (const visit of visits.filter(({ state, isOffer }) => state === 'closed' && !isOffer)) {
    const day = Number(visit.time.slice(8, 10)) + 1 + below(2);
    if (below(6) === 0) {
      Object.assign(visit, one(corrections)(visit));
      save(visit);
    } else if (below(9) === 0 && day <= DAYS) {
      const { sells: _sells, until: _until, ends: _ends, ...its } = visit;
      const time = at(day, 6, below(60), below(60));
      const copy: Visit = {
        ...its,
        id: `${visit.id}-copy`,
        time,
        state: one(['open', 'closed']),
        items: visit.items.map((item) => ({ ...item })),
      };
      visits.push(copy);
      save(copy, carryEntry(dataOf(visit), 'days', { from: visit.time, to: new Date(time), withdrawn: [] }));
    }
  }

  const closing = { ico: ICO, month: '2026/03', mode: hrModes.rProper };
  const sumsIn = (batches: readonly Batch[]) => totals(batches.map(({ zp, sum }) => [zp, sum]));
  for (const doctor of DOCTORS) {
    const { performed } = await months.reported(closing, [doctor]);
    const share = batchesOf([doctor], performed).map(({ batch }) => batch);
    compare(`share of ${doctor}`, sumsIn(share), owedFor(visits.filter((visit) => visit.doctor === doctor)));
  }
  await months.calculate(closing, closingFor(['-all-']));
  const payers = months.batches(closing, ['-all-']).map(({ zp }) => zp);
  const closed = months.finalize(closing, closingFor(['-all-'], payers), '');
  compare('batches', sumsIn(closed), owedFor(visits));
  for (const { zp, sum, hrId = '' } of closed) {
    const lines = sectionsOf(records.find('hr', hrId)?.data?.riadok).map(({ value }) => value);
    const reckoned = lines.reduce((all, { ks, cenaj }) => all + Math.round(Number(ks?.value) * Number(cenaj?.value) * 100), 0);
    const written = lines.reduce((all, { spolu }) => all + Math.round(Number(spolu?.props.propValue) * 100), 0);
    compare(`invoice to ${zp}, its lines reckoned and as written`, [reckoned, written], [sum, sum]);
  }

  for (const { id: patient, billTo } of patients) {
    const its = visits.filter((visit) => visit.patient === patient);
    const entries = (records.list('hr', 'patientId', patient) as unknown as HrDocument[]).filter(isCounted);
    const { all, paid } = packagesOf(its);
    for (const visit of its.filter(({ state }) => state !== 'cancelled')) {
      const entry = entries.find(({ id }) => id === visit.id) as HrDocument;
      const charges = chargesIn(
        entry,
        prepaidIn(
          entry,
          entries.filter((each) => each !== entry),
        ),
      );
      const total = deductionsFrom(charges).reduce((rest, { sum }) => rest - sum, totalOf(charges));
      const asked = total - Math.round(discountOn(total / 100, entry.data) * 100);
      compare('paper', asked, sumOf(billOf(visit, paid), visit.employer || 'patient'), visit);
    }
    const info = stateInfoOf(
      { currentUserIdentity: undefined, currentPatientSession: null },
      Object.fromEntries(entries.map((each) => [each.id, each])),
    );
    const { data } = await calculatePatientSummary({ id: patient, code: patient, billTo }, entries, {}, info);
    const told = Object.values(data.balikLog ?? {}).flatMap(({ section: { d, id }, vvMap }: UsedPackage) =>
      Object.entries(vvMap).map(([code, { count }]) => [`${d} ${id} ${code}`, count] as const),
    );
    const left = all.flatMap(({ visit, left, holdsAt }) =>
      holdsAt(new Date().toISOString())
        ? Object.entries(left).map(([code, count]) => [`${dayOf(visit.time)} ${visit.sells} ${code}`, count] as const)
        : [],
    );
    compare('left of packages', totals(told), totals(left), its);
  }
  db.close();
  return wrong;
}

test('what was done in a month is on papers, in batches and on invoices to the cent', () => manyMonths(3, live));
