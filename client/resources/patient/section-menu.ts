import { hrStates, testHrState } from 'shared/cs/entries';
import type { DekurzSectionRecord } from 'shared/entry-json';
import type { ServerId } from 'shared/records';
import { markWithdrawn } from 'shared/sending';
import type { MaskMap } from 'zavuvavez/data';
import { type HistoryAction, SECTION_PRIORITIES } from 'zavuvavez/sections';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import {
  type Callback,
  createCbAlterSectionComment,
  createCbAlterSectionPriority,
  createCbAlterSectionPSet,
  createCbAlterSectionPToggleDone,
  createCbInsertXR,
  createCbNavigateToHistoryAndApplyMask,
} from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { withdrawnFor } from '#libs/withdrawn';
import type { SessionRecord } from '#reducers/patient';
import type { ContextMenuItem } from '#resources/components/context-menu';
import { SimpleDateForm } from '#resources/components/prompt/simple-date-form.tsx';
import { SimpleTextForm } from '#resources/components/prompt/simple-text-form.tsx';

/** Makes what a section's own action does, by the name that the section's type gives it. */
const makers: Readonly<Record<string, (payload: unknown, entryId: ServerId, sectionId: number | string) => Callback>> = {
  createCbAlterSectionPSet,
  createCbAlterSectionPToggleDone,
  createCbInsertXR,
  createCbNavigateToHistoryAndApplyMask: (mask) => createCbNavigateToHistoryAndApplyMask(mask as MaskMap),
};

async function changeComment(id: string, { id: sectionId, props }: DekurzSectionRecord): Promise<void> {
  const form = { view: SimpleTextForm, fields: { value: { label: 'komentár', value: props.comment ?? '' } } };
  const { wasCancelled, output } = await openPrompt({ header: 'upraviť komentár', form });
  if (!wasCancelled) createCbAlterSectionComment({ text: output?.data.value }, id, sectionId)();
}

async function runAction({ label, action, payload, date }: HistoryAction, id: string, section: DekurzSectionRecord): Promise<void> {
  let given = payload?.(section);
  if (date) {
    const form = { view: SimpleDateForm, fields: { value: { label: date.label } } };
    const { wasCancelled, output } = await openPrompt({ header: label, form });
    if (wasCancelled) return;
    given = date.payload((output?.data.value ?? null) as Date | null);
  }
  makers[action]?.(given, id, section.id)();
}

/** What can be done with a section of a stored entry, for the menu of its title. */
export function sectionMenu({ id, state, data = {} }: SessionRecord, sectionId: string | undefined): readonly ContextMenuItem[] {
  const sections = Object.entries(markWithdrawn(data, withdrawnFor())).flatMap(([code, list]) => (code === '_' ? [] : list));
  const section = sections.find((each) => String(each.id) === sectionId);
  const type = getVeskSections().find(({ code }) => code === section?.props.type);
  if (!id || !section || !type) return [];
  const isOpen = testHrState(state, hrStates.open);
  const own = type
    .getHistoryActions()
    .filter(({ onOpenSection, isAvailable }) => (!isOpen || onOpenSection) && (isAvailable?.(section) ?? true))
    .map((action) => ({ label: action.label, callback: () => void runAction(action, id, section) }));
  if (isOpen) return own;
  const priority = Number(section.props.priority) || 0;
  return [
    { label: 'upraviť komentár', callback: () => void changeComment(id, section) },
    ...SECTION_PRIORITIES.filter(({ val }) => val !== priority).map(({ val, label }) => ({
      label,
      callback: createCbAlterSectionPriority({ priority: val }, id, section.id),
    })),
    ...own,
  ];
}
