import type { DekurzSectionRecord } from 'shared/entry-json';
import { dekurzToJSON } from '../data.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import type { Section } from '../sections.ts';
import { writeNode } from '../write-html.ts';
import { codeOf } from './entry-dom.ts';

/** What the editor tells its host of sections. */

export interface SectionEventDetail {
  /** Its type, if the editor has it. */
  readonly instance: Section | undefined;
  readonly node: HTMLElement;
  /** The section as it is stored. */
  readonly data: DekurzSectionRecord | undefined;
  /** It came back by undo or redo, with what was written in it. */
  readonly restored?: true;
}

export function getSectionEventDetail(editor: EditorMultiCtl, section: HTMLElement): SectionEventDetail {
  let data: SectionEventDetail['data'];
  return {
    instance: editor.typeOf(section),
    node: section,
    // Of many sections that come together most listeners read nothing.
    get data() {
      data ??= dekurzToJSON(writeNode(section))[codeOf(section)]?.[0];
      return data;
    },
  };
}

function announce(editor: EditorMultiCtl, event: 'changed' | 'removed', details: readonly SectionEventDetail[]): void {
  const [first, second] = details;
  if (second) editor._fireEvent(`multi-editor:section-${event}-bulk`, details);
  else if (first) editor._fireEvent(`multi-editor:section-${event}`, first);
}

/** The details are taken before the sections go. */
export function announceRemoved(editor: EditorMultiCtl, details: readonly SectionEventDetail[]): void {
  for (const { node } of details) editor._cleanSectionMessages(node);
  announce(editor, 'removed', details);
}

/** Tells of sections that have come with content, or have come back, and of those that hold something else now. */
export function announceChanged(
  editor: EditorMultiCtl,
  sections: readonly HTMLElement[],
  { isNew = () => true, restored }: { isNew?: (section: HTMLElement) => boolean; restored?: true } = {},
): void {
  const detailOf = (section: HTMLElement) => {
    const detail = getSectionEventDetail(editor, section);
    return restored ? { ...detail, restored } : detail;
  };
  for (const section of sections) if (isNew(section)) editor._fireEvent('multi-editor:section-inserted', detailOf(section));
  announce(editor, 'changed', sections.map(detailOf));
}
