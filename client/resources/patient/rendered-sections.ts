import hotkeyMap, { type BindingName } from 'shared/hotkeyMap';
import { matchesKey } from 'shared/keys';
import { packCopied } from 'zavuvavez/copied-sections';
import { escapeText } from 'zavuvavez/data';
import { Dropdown } from 'zavuvavez/dropdown';
import { membersOfGroup } from 'zavuvavez/section-groups';
import type { Section } from 'zavuvavez/sections';
import { takenOver } from 'zavuvavez/taken-over';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import { writeNode } from 'zavuvavez/write-html';
import { copyToClipboard } from '#libs/page-helpers';
import { findLastSectionInHistory } from '#libs/session-editor-helpers';
import { dispatch, globalState } from '#libs/store';
import { redAddUiMessage } from '#reducers/messages';
import { selCurrentPatient } from '#reducers/patient';

/** What can be done with the sections of entries that are only read. */

let types: ReadonlyMap<string, Section> | undefined;
function typeOf(section: Element): Section | undefined {
  types ??= new Map(getVeskSections().map((type) => [type.code, type]));
  return types.get(section.getAttribute('data-type') ?? '');
}

const sectionsIn = (body: Element): HTMLElement[] =>
  ([...body.children] as HTMLElement[]).filter(({ localName }) => localName === 'section');

function membersOf(head: HTMLElement): readonly HTMLElement[] {
  const type = head.classList.contains('group-parent') && typeOf(head);
  if (!type || !head.parentElement) return [];
  const all = sectionsIn(head.parentElement);
  return membersOfGroup(type, all.slice(all.indexOf(head) + 1), typeOf);
}

/** Collapsed groups show their heads alone. Where a mask hides the head, nobody could open them: they show what it leaves. */
export function foldGroups(body: Element): void {
  for (const head of body.querySelectorAll<HTMLElement>('.group-parent'))
    for (const member of membersOf(head)) member.classList.toggle('hidden', head.matches('.collapsed:not(._dh)'));
}

function fold(icon: Element): void {
  const section = icon.closest('section');
  section?.classList.toggle('collapsed', icon.classList.contains('section-collapse'));
  if (section?.parentElement) foldGroups(section.parentElement);
}

// --- Copying

/** Entries as they were written: only those hold their sections whole. */
const WHOLE = '.dekurz.renderer-0';
const SECTION = 'section[data-type]';
const elementOf = (node: Node | null): Element | null => (node instanceof Element ? node : (node?.parentElement ?? null));

const ONE_ENTRY = {
  id: 'copied-entry',
  text: 'Skopíroval sa len prvý z označených dekurzov, každý má svoj deň. Ostatné skopírujte zvlášť.',
  severity: 5,
  autoremove: 10_000,
};

const entryOf = (section: Element | undefined) => section?.closest('.entry');

/** The selected sections, and with a collapsed group its members. What a mask hides nobody has selected. */
function selectedSections(range: Range): readonly HTMLElement[] {
  const around = elementOf(range.commonAncestorContainer);
  const section = around?.closest<HTMLElement>(SECTION);
  const touched = section
    ? [section]
    : [...(around?.querySelectorAll<HTMLElement>(SECTION) ?? [])].filter((each) => range.intersectsNode(each));
  const chosen = touched.filter((each) => each.closest(WHOLE) && !each.matches('._dh, .hidden'));
  const members = (head: HTMLElement) => (head.matches('.collapsed') ? membersOf(head).filter((each) => !each.matches('._dh')) : []);
  return [...new Set(chosen.flatMap((each) => [each, ...members(each)]))];
}

interface Selected {
  readonly html: string;
  readonly time?: string | undefined;
  /** Further entries are selected, too. What is copied together is of one day. */
  readonly hasMore?: boolean;
}

/** As the editor takes it in: whole sections of one entry with its time, or a part of one text. */
function selected(): Selected {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return { html: '' };
  const range = selection.getRangeAt(0);
  const around = elementOf(range.commonAncestorContainer);
  if (!around?.closest('div[data-name]')) {
    const sections = selectedSections(range);
    const entry = entryOf(sections[0]);
    const own = sections.filter((section) => entryOf(section) === entry);
    const time = entry?.querySelector('time')?.dateTime;
    return { html: own.map(writeNode).join(''), time, hasMore: own.length < sections.length };
  }
  if (!around.closest(WHOLE)) return { html: '' };
  const part = document.createElement('div');
  part.append(range.cloneContents());
  return { html: escapeText(part.innerHTML, true) };
}

const copyText = (): void => copyToClipboard(String(getSelection()));

const offers: readonly (readonly [icon: string, binding: BindingName, title: string, run: () => unknown])[] = [
  ['content_copy', 'copyNormal', 'Kopíruj ako hmtl kód (zachová formátovanie)', () => document.execCommand('copy')],
  ['copy_all', 'copyPlain', 'Kopíruj ako čistý text', copyText],
];
const ABOVE = 50;

/** Lets the user fold, select and copy in the entries inside the element. Answers the function that ends it. */
export function followSections(area: HTMLElement): () => void {
  const ending = new AbortController();
  const on = <K extends keyof HTMLElementEventMap>(name: K, run: (event: HTMLElementEventMap[K]) => void) =>
    area.addEventListener(name, run, { signal: ending.signal });

  const bar = new Dropdown<() => unknown>({
    name: 'text-selection',
    cssClass: 'editor-text-format',
    closeOnEsc: true,
    closeOnOutsideClick: true,
    reopen: true,
    items: offers.map(([icon, binding, title, run]) => ({
      key: `<i class="material-icons" title="${title} (${hotkeyMap[binding]})">${icon}</i>`,
      value: run,
      options: { html: true },
    })),
    onSelect: (run) => {
      run();
      bar.close();
    },
    // Whoever reads on has no use for it.
    keyHandler: ({ key }) => {
      if (key === 'Escape' || ['Shift', 'Control', 'Alt', 'Meta'].includes(key)) return false;
      bar.close();
      return true;
    },
  });
  let offered = '';
  const offer = () => {
    const selection = getSelection();
    const text = String(selection).trim();
    if (text === offered) return;
    offered = text;
    bar.close();
    const end = elementOf(selection?.focusNode ?? null);
    if (!text || !selection || !area.contains(end) || !end?.closest(WHOLE)) return;
    const { left, top } = selection.getRangeAt(0).getBoundingClientRect();
    bar.open(undefined, { left: left + scrollX, top: Math.max(0, top - ABOVE) + scrollY });
  };

  on('click', ({ target }) => {
    const icon = (target as Element).closest('.dekurz aside > :is(.section-collapse, .section-uncollapse)');
    if (icon) fold(icon);
  });
  const copy = (event: ClipboardEvent) => {
    const { html, time, hasMore } = selected();
    if (!html) return;
    event.preventDefault();
    if (hasMore) dispatch(redAddUiMessage(ONE_ENTRY));
    const ofPatient = time ? takenOver(html, getVeskSections(), (code, name) => findLastSectionInHistory(code, time, name)) : [];
    const origin = { time, patientId: selCurrentPatient(globalState())?.id, takenOver: ofPatient };
    event.clipboardData?.setData('text/plain', packCopied(html, origin));
  };
  on('copy', copy);
  on('cut', copy);
  on('keydown', (event) => {
    if (!matchesKey(hotkeyMap.copyPlain, event) || !String(getSelection())) return;
    event.preventDefault();
    copyText();
  });
  on('pointerup', () => void setTimeout(offer)); // a click ends the selection only after this
  on('keyup', offer);
  on('scroll', () => bar.close());
  return () => {
    ending.abort();
    bar.close();
  };
}
