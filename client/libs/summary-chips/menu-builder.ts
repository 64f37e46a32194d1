import type { PatientSummary } from 'shared/patient-summary';
import { createCbAppendVzorToDekurz } from '#libs/append-template';
import { createCbNavigateToEditDekurz, createCbNavigateToSectionInHistory } from '#libs/callback-repo';
import type { Chip, ChipAction, ChipItem, ChipKind } from './chip.ts';
import { chipDefinitions } from './definitions.ts';
import { doShowChipDialog } from './utils.ts';

/** Templates by the tags that chips know. */
export type LinkedTemplates = ReadonlyMap<string, readonly { readonly id: string; readonly title: string }[]>;

const kindOf = (tag: string): ChipKind => (Object.hasOwn(chipDefinitions, tag) ? chipDefinitions[tag] : undefined) ?? {};

function openInHistory({ hrId, data }: ChipItem): ChipAction[] {
  const entry = hrId ?? data?.hrId;
  if (!entry) return [];
  if (data?._hrIsOpen) return [{ label: 'Edituj dekurz', icon: 'edit', callback: createCbNavigateToEditDekurz(entry) }];
  return [{ label: 'Otvoriť v histórii', icon: 'history', callback: createCbNavigateToSectionInHistory(entry, data?.sectionId) }];
}

const withActions = (item: ChipItem, { itemActions }: ChipKind): ChipItem => {
  const { html, labelDlg } = item;
  const detail: ChipAction[] = html && labelDlg ? [{ label: labelDlg, callback: () => doShowChipDialog(item) }] : [];
  return { ...item, actions: [...detail, ...openInHistory(item), ...(itemActions?.(item) ?? [])] };
};

function templatesFor(chip: Chip, { linkedTemplate, linkVzor = [] }: ChipKind, templates: LinkedTemplates): ChipAction[] {
  const own = linkedTemplate?.(chip);
  const variables = chip.templateVars ?? chip.items[0]?.templateVars;
  return (own ? [own] : linkVzor)
    .flatMap((link) => templates.get(link) ?? [])
    .map(({ id, title }) => ({
      label: `vzor: ${title}`,
      icon: 'copyright',
      callback: () => void createCbAppendVzorToDekurz(id, variables)(),
    }));
}

function menuOf(chip: Chip, kind: ChipKind, templates: LinkedTemplates): ChipAction[] {
  const added = (kind.addActions ?? []).flatMap((name): ChipAction[] => {
    if (name === 'openInHistory') return chip.items[0] ? openInHistory(chip.items[0]) : [];
    return chip.html ? [{ label: 'Zobraz detail', icon: 'zoom_in', callback: () => doShowChipDialog(chip) }] : [];
  });
  return [...chip.actions, ...(kind.chipActions?.(chip) ?? []), ...templatesFor(chip, kind, templates), ...added];
}

/** What a chip shows before its kind has a say; `actions` and items are made here. */
export type ChipFields = Partial<Omit<Chip, 'tag' | 'items'>>;

/** Sorts items into chips: those of a group, else of a tag, share one. An item without a tag is of the given one. */
export function processItemsToGroups(
  items: readonly ChipItem[],
  defaultTag: string,
  summary: PatientSummary,
  templates: LinkedTemplates,
  fields: ChipFields = {},
): Chip[] {
  const groups = new Map<string, { readonly tag: string; readonly items: ChipItem[] }>();
  for (const [position, given] of items.entries()) {
    const tag = given.data?.tag ?? defaultTag;
    const kind = kindOf(tag);
    const item = kind.buildItem ? kind.buildItem(given, position, summary) : given;
    if (!item) continue;
    const id = item.data?.gId ?? tag;
    const group = groups.get(id) ?? { tag, items: [] };
    group.items.push(withActions({ ...item, severity: item.severity ?? 1 }, kind));
    groups.set(id, group);
  }
  return [...groups.values()].flatMap(({ tag, items: own }) => {
    const kind = kindOf(tag);
    const sorted = kind.sortItems?.(own) ?? own;
    const focusIdx = sorted.findIndex(({ focusable }) => focusable);
    const severity = Math.max(1, ...own.map((item) => (typeof item.severity === 'number' ? item.severity : 0)));
    const own_ = { ...(kind.label && { label: kind.label }), ...(kind.icon && { icon: kind.icon }) };
    const begun: Chip = { label: tag, actions: [], severity, ...fields, ...own_, tag, items: sorted, ...(focusIdx >= 0 && { focusIdx }) };
    try {
      const chip = kind.buildChip ? kind.buildChip(begun, summary) : begun;
      return chip ? [{ ...chip, actions: menuOf(chip, kind, templates) }] : [];
    } catch (error) {
      console.error(`the chip ${tag} can not be made`, error);
      return [];
    }
  });
}
