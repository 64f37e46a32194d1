import { toNumber } from './clever-utils/texts.ts';
import { hrStates, hrTypes } from './cs/entries.ts';
import { isValidDate, moveDate } from './dates.ts';
import type { DekurzJSON, DekurzSectionRecord, StoredFieldValue } from './entry-json.ts';
import { escapeHtml } from './escape-html.ts';
import type { HrDocument } from './records.ts';
import { dateSlovak } from './time-helper.ts';

type DateLike = Date | string | number;

/** One line of an accounting document. Those with a label of a section are headings. */
export interface DokladRow {
  readonly label?: string;
  readonly desc?: string;
  readonly ks?: string | number;
  readonly cenaj?: string | number;
  readonly sectionLabel?: string;
}

export interface DokladItem {
  readonly header: {
    readonly cisloFa?: string;
    readonly summary?: string;
    readonly datumVystavenia?: DateLike;
    /** False: nothing is delivered, so nothing is due. */
    readonly datumOdoslania?: DateLike | false;
    readonly dniSplatnosti?: string | number;
    /** Markup, as the field for it has it. */
    readonly text?: string;
    readonly to?: Readonly<Partial<Record<'name' | 'ico' | 'dic' | 'icdph' | 'address' | 'psc' | 'city', string | null>>>;
  };
  readonly rows?: readonly DokladRow[];
  readonly footer?: { readonly total?: string | number };
  readonly vs?: string;
  readonly ks?: string;
  readonly ss?: string;
}

/** An accounting document. Members that begin with "_" belong to whoever made it. */
export interface Doklad {
  readonly items: readonly DokladItem[];
  readonly _identity?: { readonly name?: string; readonly code?: string; readonly pzs?: string };
  readonly [own: `_${string}`]: unknown;
}

const field = (value?: unknown, props: StoredFieldValue['props'] = {}): StoredFieldValue => ({
  value: escapeHtml(String(value ?? '')),
  props,
});
const dateField = (date: Date | undefined) => (date ? field(dateSlovak(date), { propValue: date.toISOString() }) : field());
const section = (type: string, id: number, order: number, value: DekurzSectionRecord['value']): DekurzSectionRecord => ({
  id,
  order,
  props: { type },
  value,
});

function dateOf(value: DateLike | false | undefined): Date | undefined {
  const date = value ? new Date(value) : undefined;
  return date && isValidDate(date) ? date : undefined;
}

const FIRST_LINE = 10;

function lineOf({ label = '', desc, ks = 1, cenaj = '' }: DokladRow, index: number): DekurzSectionRecord {
  const count = toNumber(ks);
  // Amounts of money are counted in cents. 0.29 * 100 is a hair less than 29, and half of that 14 in place of 15.
  const cents = Number((toNumber(cenaj) * 100).toPrecision(12));
  const total = Math.round(count * cents) / 100 || null;
  return section('riadok', FIRST_LINE + index, FIRST_LINE + index, {
    text: field(desc ? `${label} (${desc})` : label),
    ks: field(count, { propValue: count }),
    mj: field('ks'),
    cenaj: field(cenaj, { propValue: cenaj }),
    spolu: field(total ?? '', { propValue: total }),
  });
}

/** An invoice that isn't any patient's yet. */
export type Invoice = Omit<HrDocument, 'patientId' | 'code' | 'u'> & { readonly '@def': Readonly<Record<string, unknown>> };

/** An accounting document as an entry that the invoice editor opens. False when there is nothing to invoice. */
export default function dokladToHrFa({ items: [item], ...others }: Doklad, series = 'fa0', pattern?: string): Invoice | false {
  if (!item) return false;
  const { header, footer, vs, ks, ss } = item;
  const total = footer?.total;
  if (!item.rows?.length && !total) return false;
  const rows = item.rows?.length ? item.rows : [{ label: '', ...(total !== undefined && { cenaj: total }) }];
  const lines = rows.filter(({ sectionLabel }) => !sectionLabel).map(lineOf);
  const last = FIRST_LINE + lines.length + 1;

  const sent = dateOf(header.datumOdoslania);
  const { to = {} } = header;
  const { _identity: { name = '', code = '', pzs = '' } = {} } = others;
  const data: DekurzJSON = {
    _: [],
    doklad: [
      section('doklad', 1, 0, {
        typ: field('Faktúry', { propValue: series }),
        cs: field(header.cisloFa, { propP: false, propName: series, ...(pattern && { propPattern: pattern }) }),
        vs: field(vs),
        ks: field(ks),
        ss: field(ss),
        ref: field(),
        dodanie: dateField(sent),
        dni: field(header.dniSplatnosti),
        splatnost: dateField(sent && moveDate(sent, Number.parseInt(String(header.dniSplatnosti ?? 0), 10) || 0, 'd')),
      }),
    ],
    subjekt: [
      section('subjekt', 2, 1, {
        nazov: field(to.name),
        ico: field(to.ico),
        dic: field(to.dic),
        icdph: field(to.icdph),
        ulica: field(to.address),
        psc: field(to.psc),
        mesto: field(to.city),
      }),
    ],
    riadok: lines,
    t: [section('t', last, last, { t: { value: header.text ?? '', props: {} } })],
  };
  return {
    summary: header.summary ?? '',
    time: (dateOf(header.datumVystavenia) ?? new Date()).toISOString(),
    owner: name,
    ownerId: code && `${code}@${pzs}`,
    type: hrTypes.accountingDocument,
    billTo: '0',
    state: hrStates.open,
    data,
    '@def': others,
  };
}
