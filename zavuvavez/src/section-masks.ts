import type { DekurzJSON, DekurzSectionRecord, SectionMask } from 'shared/entry-json';
import { isOfTest, labTestOf } from 'shared/lab-test';
import { mergeDeep } from 'shared/merge-deep';
import { parseMarkup } from './markup.ts';
import { writeText } from './write-html.ts';

/** By section code; what stands under "*" inverts it for all. */
export type MaskMap = Readonly<Record<string, SectionMask>>;

// --- What conditions of masks ask

const fieldElement = (section: Element, name: string): Element | undefined =>
  [...section.querySelectorAll('div[data-name]')].find((element) => element.getAttribute('data-name') === name);

/** A laboratory result, as far as that tells its test. */
function lvFromSection(section: Element): DekurzSectionRecord {
  const test = fieldElement(section, 'id');
  const props = { id: test?.getAttribute('data-id'), propLabTestId: test?.getAttribute('data-prop-lab-test-id') };
  return { id: '', order: 0, props: {}, value: { id: { value: writeText(test?.textContent ?? ''), props } } };
}

/** Which test a laboratory result is of. */
export const lvTypeFromSection = (section: Element): string | false => lvTypeOf(lvFromSection(section));
/** The same of a stored one. */
export const lvTypeOf = (result: DekurzSectionRecord): string | false => labTestOf(result).names.join('|') || false;

/** Which examination a description is of. */
export function pvTypeFromSection(section: Element): string {
  const type = fieldElement(section, 'typ');
  return type?.getAttribute('data-prop-value') || type?.textContent || '';
}

const textIn = (html = ''): string => parseMarkup(html).textContent ?? '';

/** The same of a stored one. */
export const pvTypeOf = ({ value: { typ } }: DekurzSectionRecord): string => String(typ?.props.propValue || textIn(typ?.value));

/** Whether a section is of the type that a condition asks for. */
type Typed<T> = Readonly<Record<string, (section: T, typ: string) => boolean>>;
const typesOfElements: Typed<Element> = {
  lv: (section, typ) => isOfTest(lvFromSection(section), typ),
  pv: (section, typ) => pvTypeFromSection(section) === typ,
};
const typesOfRecords: Typed<DekurzSectionRecord> = { lv: isOfTest, pv: (section, typ) => pvTypeOf(section) === typ };

// --- Masks

const resets = { style: undefined, priority: 0, hide: false, hideEmpty: false, collapse: false };

/** Answers what the masks say of a section: less what its conditions exclude and with what "*" inverts. */
function readMasks<T>(masks: MaskMap, base: SectionMask, types: Typed<T>): (code: string, section: T) => SectionMask {
  const inverted = masks['*'] ?? {};
  const invert = (mask: SectionMask): SectionMask => ({
    hide: Boolean(mask.hide) !== Boolean(inverted.hide),
    hideEmpty: Boolean(mask.hideEmpty) !== Boolean(inverted.hideEmpty),
    collapse: Boolean(mask.collapse) !== Boolean(inverted.collapse),
    priority: inverted.priority ? -(mask.priority ?? 0) : (mask.priority ?? 0),
    style: mask.style,
  });
  const merged = new Map<string, { readonly mask: SectionMask; readonly plain: SectionMask }>();
  return (code, section) => {
    let found = merged.get(code);
    if (!found) {
      const mask: SectionMask = mergeDeep({}, base, Object.hasOwn(masks, code) ? masks[code] : undefined);
      found = { mask, plain: invert(mask) };
      merged.set(code, found);
    }
    const { cond } = found.mask;
    if (!cond) return found.plain;
    const mask = { ...found.mask };
    for (const [name, condition] of Object.entries(cond)) {
      const isMet = !Object.hasOwn(types, code) || condition.typ === undefined || types[code]?.(section, condition.typ);
      if (!isMet && Object.hasOwn(resets, name)) Object.assign(mask, { [name]: resets[name as keyof typeof resets] });
    }
    return invert(mask);
  };
}

/** What masks leave of an entry. */
export interface MaskedEntry {
  /** No section is shown. */
  readonly isEmpty: boolean;
  /** A section that is shown has a comment or a priority. */
  readonly isMarked: boolean;
}

/** Answers what the masks would leave of stored entries, without showing them. */
export function maskEntries(masks: MaskMap, base: SectionMask): (json: DekurzJSON | undefined) => MaskedEntry {
  const read = readMasks(masks, base, typesOfRecords);
  return (json = {}) => {
    const sections = Object.entries(json).flatMap(([code, records]) =>
      code === '_' ? [] : records.filter((record) => !read(code, record).hide),
    );
    return { isEmpty: sections.length === 0, isMarked: sections.some(({ props }) => props?.comment || props?.priority) };
  };
}

function maskFields(section: Element, hideEmpty: boolean): void {
  const labels = new Map([...section.querySelectorAll('label[data-for]')].map((label) => [label.getAttribute('data-for'), label]));
  for (const field of section.querySelectorAll('div')) {
    const hidden = hideEmpty && !field.textContent?.trim();
    field.classList.toggle('_dh', hidden);
    if (field.hasAttribute('data-name')) labels.get(field.getAttribute('data-name'))?.classList.toggle('_dh', hidden);
  }
}

/** Shows an entry, or one section, as the view masks say. An entry tells how many sections they hide. */
export function applySectionMask(root: Element, masks: MaskMap = {}, base: SectionMask = {}): void {
  const read = readMasks(masks, base, typesOfElements);
  const sections = root.localName === 'section' ? [root] : [...root.querySelectorAll('section')];
  let hidden = 0;
  let isMarked = false;
  for (const section of sections) {
    const mask = read(section.getAttribute('data-type') ?? '', section);
    section.classList.toggle('_dh', mask.hide);
    if (mask.hide) {
      hidden += 1;
      continue;
    }
    isMarked ||= Boolean(section.getAttribute('data-comment') || section.getAttribute('data-priority'));
    maskFields(section, Boolean(mask.hideEmpty));
    if (!section.classList.contains('group-parent')) {
      section.classList.toggle('collapsed', Boolean(mask.collapse) && section.classList.contains('can-collapse'));
    }
    section.classList.remove(...[...section.classList].filter((name) => /^_[sp]/.test(name)));
    if (mask.style) section.classList.add(`_s${mask.style}`);
    const priority = mask.priority ?? 0;
    const grade = Math.abs(priority);
    if (priority) section.classList.add(`_p${priority > 0 ? 'h' : 'l'}${grade > 1 ? grade : ''}`);
  }
  if (hidden > 0) root.setAttribute('data-masked', String(hidden));
  else root.removeAttribute('data-masked');
  root.classList.toggle('empty', hidden === sections.length);
  root.classList.toggle('comment-or-priority', isMarked);
}
