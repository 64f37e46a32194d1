import { sectionCodeToShortcut } from 'shared/cs/entries';
import type { DekurzJSON, DekurzSectionRecord, SectionMask } from 'shared/entry-json';
import { dekurzToJSON, type MaskMap, mergeValue } from 'zavuvavez/data';
import { FieldSwitchX } from 'zavuvavez/fields';
import { Section } from 'zavuvavez/sections';
import { Title } from 'zavuvavez/title';
import { getVeskSections } from 'zavuvavez/vesk-setup';

/** The masks of the history in their three forms: what the history reads, five lists that are typed, and five switches for each section. */

/** What a mask can say of a section, in the order in which it is asked. */
const SWITCHES = [
  ['hide', 'skry'],
  ['hideEmpty', 'prázdne'],
  ['collapse', 'zbalené'],
  ['important', 'dôležité'],
  ['notImportant', 'nedôležité'],
] as const;
type Switch = (typeof SWITCHES)[number][0];

/** Section shortcuts, or codes, between commas. */
export type MaskText = Readonly<Record<Switch, string>>;
export const emptyMaskText: MaskText = { hide: '', hideEmpty: '', collapse: '', important: '', notImportant: '' };

type Shortcuts = Readonly<Record<string, string>>;
const ALL = '*';

// --- Lists that are typed

type Condition = Readonly<Record<string, string>>;

/** "lv.typ=GLU" means the laboratory results of that test alone. */
function readEntry(entry: string, shortcuts: Shortcuts, codes: ReadonlySet<string>): readonly [code: string, condition?: Condition] | [] {
  const codeOf = (name: string) => sectionCodeToShortcut(shortcuts, name, true);
  if (entry === ALL || codes.has(codeOf(entry))) return [codeOf(entry)];
  const [, section = '', key = '', value = ''] = entry.match(/^([^.]+)\.([^=]+)=(.+)$/) ?? [];
  const code = codeOf(section.trim());
  return codes.has(code) && key.trim() && value.trim() ? [code, { [key.trim()]: value.trim() }] : [];
}

/** Of a section that stands in two lists the later one counts. What names no section is left out. */
export function maskOfText(text: MaskText, shortcuts: Shortcuts): MaskMap {
  const codes = new Set(getVeskSections().map(({ code }) => code));
  const masks: Record<string, SectionMask> = {};
  for (const [name] of SWITCHES) {
    for (const entry of text[name].split(',')) {
      const [code, condition] = readEntry(entry.trim(), shortcuts, codes);
      if (!code) continue;
      const flag = name === 'important' || name === 'notImportant' ? 'priority' : name;
      const value = { important: 1, notImportant: -1 }[name as string] ?? true;
      const { cond, ...mask } = masks[code] ?? {};
      const { [flag]: _earlier, ...others } = cond ?? {};
      const conditions = { ...others, ...(condition && { [flag]: condition }) };
      masks[code] = { ...mask, [flag]: value, ...(Object.keys(conditions).length > 0 && { cond: conditions }) };
    }
  }
  return masks;
}

const isOn = (mask: SectionMask, name: Switch): boolean => {
  const priority = mask.priority ?? 0;
  if (name === 'important') return priority > 0;
  if (name === 'notImportant') return priority < 0;
  return Boolean(mask[name]);
};

export function textOfMask(masks: MaskMap, shortcuts: Shortcuts): MaskText {
  const listed = (name: Switch) =>
    Object.entries(masks).flatMap(([code, mask]) => {
      if (!isOn(mask, name)) return [];
      const condition = mask.cond?.[name === 'important' || name === 'notImportant' ? 'priority' : name];
      const pairs = Object.entries(condition ?? {}).map((pair) => pair.join('='));
      return sectionCodeToShortcut(shortcuts, code) + (pairs.length > 0 ? `.${pairs.join('&&')}` : '');
    });
  return Object.fromEntries(SWITCHES.map(([name]) => [name, listed(name).join(',')])) as MaskText;
}

// --- Switches

const WIDEST = 40;

/** A row of switches for each section of the catalogue, behind the one for all. */
export function maskSections(nameOf: (code: string) => string = (code) => code): readonly Section[] {
  const row = (code: string, title: string) =>
    new Section(
      code,
      new Title(title).setMaxText(WIDEST),
      '',
      SWITCHES.map(([name, label]) => new FieldSwitchX(name, label)),
    );
  const sections = getVeskSections().toSorted((one, other) => (one.code < other.code ? -1 : 1));
  return [row(ALL, ALL), ...sections.map((section) => row(section.code, `${nameOf(section.code)}: ${section.title()}`))];
}

export function switchesOfMask(masks: MaskMap, sections: readonly Section[]): DekurzJSON {
  const recordOf = (code: string, order: number): DekurzSectionRecord => ({
    id: code,
    order,
    props: { type: code },
    value: Object.fromEntries(
      SWITCHES.map(([name]) => {
        const isSet = isOn((Object.hasOwn(masks, code) && masks[code]) || {}, name);
        return [name, { value: isSet ? 'x' : '', props: { propValue: isSet ? 1 : null } }];
      }),
    ),
  });
  return Object.fromEntries(sections.map(({ code }, order) => [code, [recordOf(code, order)]]));
}

/** A stored mask, with all sections that the catalogue has now and none that it has lost. */
export const switchesOfContent = (content: string | undefined, sections: readonly Section[]): DekurzJSON =>
  mergeValue(switchesOfMask({}, sections), dekurzToJSON(content ?? ''));

/**
 * It speaks of every section, also of those that are shown as they are. No switch shows a condition: those of the mask that was there
 * before hold on, each as long as its switch stays.
 */
export function maskOfSwitches(json: DekurzJSON, before: MaskMap = {}): MaskMap {
  const masks = Object.entries(json).flatMap(([code, records]) => {
    const value = code === '_' ? undefined : records[0]?.value;
    if (!value) return [];
    const isSet = (name: Switch) => Boolean(value[name]?.props.propValue);
    const priority = isSet('notImportant') ? -1 : isSet('important') ? 1 : 0;
    const mask: SectionMask = { hide: isSet('hide'), hideEmpty: isSet('hideEmpty'), collapse: isSet('collapse'), priority };
    const stays = (name: string) => mask[name as keyof SectionMask] === before[code]?.[name as keyof SectionMask];
    const conditions = Object.entries(before[code]?.cond ?? {}).filter(([name]) => stays(name));
    return [[code, { ...mask, ...(conditions.length > 0 && { cond: Object.fromEntries(conditions) }) }] as const];
  });
  return Object.fromEntries(masks);
}
