import { asCurrency, getSpecLekara } from 'shared/cleverUtils';
import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import type { PatientSummary } from 'shared/patient-summary';
import type { Score } from 'shared/score-calculator';
import type { LastingDiagnosis, SummaryNote } from 'shared/summary/run';
import { JSONToDekurz1 } from 'zavuvavez/dekurz-renderers';
import type { Chip, ChipItem } from './chip.ts';
import { latestFirst } from './logs.ts';
import { type ChipFields, type LinkedTemplates, processItemsToGroups } from './menu-builder.ts';
import { daysSince, written } from './utils.ts';

interface Given {
  readonly key: string;
  readonly summary: PatientSummary;
  readonly templates: LinkedTemplates;
  /** The specialisation of the doctor who looks. */
  readonly specialization: string | undefined;
}
type Transformation = (value: unknown, given: Given) => readonly Chip[];

const grouped = (items: readonly ChipItem[], { key, summary, templates }: Given, fields?: ChipFields) =>
  processItemsToGroups(items, key, summary, templates, fields);

const asList = <T>(value: unknown): readonly T[] => (Array.isArray(value) ? value : []);

type Checked = ChipItem & { readonly poznamky?: readonly SummaryNote[] };

/** Checks with the date on which they are due: what is said of the check stands on the chip. */
const checks: Transformation = (value, given) =>
  asList<Checked>(value).flatMap(({ poznamky = [], label = '', ...item }) =>
    grouped(
      poznamky.map((note) => ({ id: item.id, title: item.title, ...note }) as ChipItem),
      given,
      { ...item, label } as ChipFields,
    ),
  );

const rendered = (entry: DekurzJSON) => JSONToDekurz1(entry);

type Fact = ChipItem & { readonly hrPreview?: DekurzJSON };

const facts: Transformation = (value, given) =>
  asList<Fact>(value).flatMap(({ hrPreview, ...item }) => {
    const hrId = item.hrId ?? [item.data].flat()[0]?.hrId; // a rule's item lists what it found
    return grouped([{ ...item, hrId, ...(hrPreview && { html: rendered(hrPreview) }) }], given, {
      label: item.label ?? '',
      title: item.title,
    });
  });

const list: Transformation = (value, given) => grouped(asList(value), given);

const certificates: Transformation = (value, given) =>
  grouped(
    asList<{ readonly time: string; readonly value: string; readonly hrId: string | null }>(value).map(({ time, value: fit, hrId }) => ({
      id: time,
      d: time,
      value: fit,
      hrId,
      severity: 1,
    })),
    given,
  );

const one = (item: ChipItem, given: Given, fields?: ChipFields) => grouped([item], given, fields);

interface Charge {
  readonly md?: number;
  readonly dal?: number;
  readonly d?: string;
}

/** What the patient owes, or has paid too much. Sums are in cents. */
const balance: Transformation = (value, given) => {
  const charges = Object.values((value ?? {}) as Readonly<Record<string, Charge>>);
  const sum = (side: 'md' | 'dal') => charges.reduce((total, charge) => total + (Number(charge[side]) || 0), 0);
  const [charged, paid] = [sum('md'), sum('dal')];
  const owed = charged - paid;
  if (!owed) return [];
  const euros = (cents: number) => asCurrency(cents / 100);
  const since = charges.flatMap(({ d }) => d ?? []).sort()[0];
  const delay = owed > 0 && since ? ` (meškanie: ${daysSince(since)} dní)` : '';
  const rounded = Math.sign(-owed) * Math.round(Math.abs(owed) / 100);
  return one({ severity: owed > 0 ? 3 : 1 }, given, {
    title: `${euros(charged)} - ${euros(paid)} = ${euros(owed)}${delay}`,
    value: asCurrency(rounded, 0) as string,
    severity: owed > 0 ? 3 : 1,
  });
};

interface Package {
  readonly vvMap: Readonly<Record<string, { readonly count: number; readonly total: number }>>;
}

const packages: Transformation = (value, given) => {
  const items = Object.entries((value ?? {}) as Readonly<Record<string, Package>>).flatMap(([key, { vvMap }]) =>
    Object.entries(vvMap).map(([code, { count, total }]) => ({ label: `${key.split('|')[1]}: ${code} ${count}/${total}` })),
  );
  return grouped(items, given, {
    label: 'Objednané výkony',
    title: 'Informácie o objednaných výkonoch a ich čerpaní',
    value: String(items.length),
  });
};

const SCORE_BANDS = { near: 5, high: 6 };

const score: Transformation = (value, given) => {
  const { score: risk, color, date, isPayable } = value as Score & { readonly isPayable?: boolean };
  const severity = color >= SCORE_BANDS.high ? 3 : color >= SCORE_BANDS.near ? 2 : 1;
  const title = `vypočítané z údajov od ${written(date)}${isPayable ? ', výkon H0006 je možné vykázať' : ''}`;
  return one({ label: `${risk} %`, d: date, severity }, given, { value: `${risk} %`, title, severity });
};

type Totals = Readonly<Record<string, { readonly body: number }>> | false;

const totals: Transformation = (value, given) => {
  const { today, month } = (value as { readonly value: { readonly today: Totals; readonly month: Totals } }).value;
  const points = (total: Totals) => Object.values(total || {}).reduce((sum, { body }) => sum + body, 0);
  return one({}, given, { value: `${points(today)}/${points(month)}`, title: 'body za dnešok / za mesiac', severity: 0 });
};

const contactOf = ({ value }: DekurzSectionRecord) =>
  ['meno', 'tel', 'email']
    .map((name) => value?.[name]?.value)
    .filter(Boolean)
    .join(', ');

/** What each part of the summary becomes. Parts without one are only read by others. */
export const chipTransformations: Readonly<Record<string, Transformation>> = {
  events: list,
  'pedo-pp': list,
  'pedo-oc': list,
  pn: (value, given) =>
    grouped(
      asList<ChipItem>(value).map((item) => ({
        ...item,
        label: `PN ${item.data?.pnCislo ?? ''}, trvá ${daysSince(item.d ?? '')} dní(od ${written(item.d)})`,
      })),
      given,
    ),
  edpn: (value, given) => one({ data: { notice: value } }, given),
  kap: (_, given) => {
    const own = latestFirst(given.summary, 'kap') as readonly (ChipItem & { readonly ownerId: string })[];
    return grouped(
      own.filter(({ ownerId }) => getSpecLekara(ownerId) === given.specialization),
      given,
    );
  },
  kar: (_, given) => grouped(latestFirst(given.summary, 'kar'), given),
  covid: (_, given) => grouped(latestFirst(given.summary, 'covid'), given),
  td: (value, given) =>
    grouped(
      asList<LastingDiagnosis>(value).flatMap(({ id, title, poznamky }) => poznamky.map((note) => ({ title, ...note, id }) as ChipItem)),
      given,
    ),
  'gyn-all': checks,
  'gyn-poradne': checks,
  'gyn-tehotenstvo': checks,
  'gyn-sono': checks,
  stomatologiaAll: checks,
  obezita: checks,
  hypertenzia: checks,
  lipidemia: checks,
  'poct-inr': checks,
  kolono: facts,
  'oc-chr': facts,
  ab: facts,
  zfp: facts,
  anam: (value, given) => {
    const entry = value as DekurzJSON;
    const label = Object.keys(entry).join(', ').toUpperCase();
    return one({ html: rendered(entry) }, given, { label, labelDlg: 'Anamnézy', html: rendered(entry) });
  },
  't-drzanie-zbrane': certificates,
  't-sposobilost-vodica': certificates,
  ko: (value, given) =>
    grouped(
      asList<{ readonly data: DekurzSectionRecord; readonly hrId: string | null }>(value).flatMap(({ data, hrId }) => {
        const label = contactOf(data);
        const details = ['adresa', 'poznamka'].map((name) => data.value?.[name]?.value).filter(Boolean);
        return label ? [{ label: [data.value?.typ?.value, label].filter(Boolean).join(': '), html: details.join('<br>'), hrId }] : [];
      }),
      given,
      { label: 'Kontakt', html: 'Kontakt' },
    ),
  ks: (value, given) => {
    const { typ, rh } = value as { readonly typ: string; readonly rh: string };
    return one({}, given, { value: typ + rh, severity: 0 });
  },
  documents: (value, given) => one({ data: value as NonNullable<ChipItem['data']> }, given),
  score,
  'vv-totals': totals,
  bilancia: balance,
  balikLog: packages,
};
