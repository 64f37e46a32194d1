import type { DekurzJSON } from 'shared/entry-json';
import type { IdentityInfo } from 'shared/md';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import {
  A4,
  A5,
  A5_LANDSCAPE,
  type Content,
  day,
  field,
  h,
  isOn,
  type Printed,
  patientBlock,
  patientName,
  patientNumber,
  providerAddress,
  report,
  signature,
  specialization,
} from './base.ts';
import { codeAndName, pick, rich, sections } from './entry.ts';
import { labResults } from './lab-results.ts';

const PAPERS = [A4, A5, A5_LANDSCAPE];

/** Who writes the letter, as far as the user wants it told. */
function letterhead(doctor: IdentityInfo, options: Printed['options']): Content {
  const { pzs } = doctor;
  // The settings of a provider may hold more than its identities need.
  const more = pzs as Readonly<Record<string, unknown>>;
  const line = (...items: readonly (string | false | undefined)[]) => h('div', items.filter(Boolean).join(', '));
  const told = (option: string, caption: string, value: unknown) => isOn(options[option]) && Boolean(value) && `${caption} ${value}`;
  return [
    isOn(options.tlacNameShort) && h('b', String(more.name_short || pzs.name)),
    isOn(options.tlacNameDoctor) && line(doctor.name, specialization(doctor)),
    line(providerAddress(doctor), pzs.tel && `tel. ${pzs.tel}`),
    line(told('tlacEmail', 'e-mail', pzs.email), told('tlacWEB', 'web', more.web)),
    line(
      told('tlacICO', 'IČO', pzs.ico),
      told('tlacPZS', 'kód PZS', pzs.code),
      told('tlacOZ', 'odborný zástupca', more.odborny_zastupca_kod),
    ),
  ];
}

/** The codes of the sections that the user names by code or by what he types for them in the editor. */
function codesOf(names: unknown): ReadonlySet<string> {
  const wanted = String(names || '')
    .split(',')
    .map((name) => name.trim().toLowerCase());
  const types = getVeskSections().filter(({ code, shortcut }) => wanted.includes(code) || wanted.includes(shortcut.toLowerCase()));
  return new Set(types.map(({ code }) => code));
}

/** What a colleague needs to know of a prescription. The rest is for the pharmacy and the insurer. */
const OF_PRESCRIPTION = new Set(['id', 'title', 'schedule', 'instruction', 'aplikacia', 'reason']);

const shorten = (data: DekurzJSON): DekurzJSON => {
  const isTold = ([name]: readonly [string, unknown]) => OF_PRESCRIPTION.has(name);
  const told = ['r', 'r-p', 'r-o', 'r-ml', 'pp'].flatMap((code) => {
    const records = data[code]?.map((record) => ({ ...record, value: Object.fromEntries(Object.entries(record.value).filter(isTold)) }));
    return records ? [[code, records] as const] : [];
  });
  return { ...data, ...Object.fromEntries(told) };
};

await report((given) => {
  const { patient, entry, doctor, options } = given;
  const isSafe = isOn(options.safeRC);
  const hidden = codesOf(options.hideSekcie);
  const isShown = (code: string) => !hidden.has(code);
  const diagnoses = isOn(options.skryDiagnozy) ? {} : pick(entry?.data, (code) => ['vd', 'td'].includes(code) && isShown(code));
  const results = pick(entry?.data, (code) => ['lv', 'b-lv'].includes(code) && isShown(code));
  const text = sections(shorten(pick(entry?.data, (code) => !['vd', 'td', 'lv', 'b-lv'].includes(code) && isShown(code))));
  if (!isOn(options.tlacImages)) for (const picture of text.flatMap((section) => [...section.querySelectorAll('img')])) picture.remove();

  const top = Number(options.marginTop) || 0;
  const header = options.hlavicka ? rich(options.hlavicka) : !top && doctor && letterhead(doctor, options);
  const letter = h(
    'article.sheet.letter',
    h(`header.${['center', 'right'].find((side) => side === options.tlacHeaderAlign) ?? 'left'}`, header),
    h('h1', 'Lekárska správa'),
    isOn(options.tlacTitle) && h('h2', entry?.summary),
    patientBlock(patient, { isSafe }),
    field('Dátum vyšetrenia', day(entry?.time), 'wide'),
    Object.values(diagnoses)
      .flat()
      .map((record) => {
        const { code, name } = codeAndName(record);
        return h('div.diagnosis', h('b', code), ` ${name}`);
      }),
    h('div.entry', text),
    labResults(results),
    signature(given, { withName: isOn(options.tlacFooterName) }),
  );
  if (top) letter.style.paddingTop = `${top}mm`;
  const consent = isOn(options.informovanySuhlas) && Boolean(options.vzor) && h('div.sheet', rich(options.vzor));
  const footer = `${patientName(patient)}, ${patientNumber(patient, isSafe)}`;
  return { paper: PAPERS[Number(options.format) - 1] ?? A4, footer, parts: [letter, consent] };
});
