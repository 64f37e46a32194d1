import { type LabItem, TAG_TYPES } from 'shared/lab-catalogue';
import {
  cellIds,
  FORM_LAYOUTS,
  type FormLayout,
  isTemplateItem,
  isTestItem,
  membersOf,
  orderGroupMembers,
  type Selection,
  withoutItems,
} from './selection.ts';

// How the chosen items are laid out on the page. Groups come in the order of their numbers, as the laboratory has them.

export interface TestGroup {
  /** Tests of a common set that are in none of its groups stand under its name. */
  readonly tag: Pick<LabItem, 'label'> & Partial<LabItem>;
  readonly subtags: readonly LabItem[];
}

interface GroupWithTag extends TestGroup {
  readonly tag: LabItem;
}

/** The tests under each of the groups that hold them, and those that no group holds. */
function underGroups(groups: readonly LabItem[], tests: readonly LabItem[], groupOrder: Selection['groupOrder']) {
  const byId = Object.fromEntries(groups.map((tag) => [tag.id, tag]));
  const holds = (id: string) => (test: LabItem) => (test.parents ?? []).some((parent) => String(parent) === id);
  const records = Object.values(byId).map((tag): GroupWithTag => {
    const members = tests.filter(holds(tag.id));
    const ordered = orderGroupMembers(members, groupOrder[tag.id]);
    return { tag, subtags: [...ordered, ...withoutItems(members, ordered)] }; // whatever is ordered is seen
  });
  return { records, rest: tests.filter((test) => !Object.keys(byId).some((id) => holds(id)(test))) };
}

export function arrangeRequest({ tags, groupOrder }: Selection) {
  const groups = tags.filter(({ type }) => type === TAG_TYPES.group);
  const { records, rest } = underGroups(groups, tags.filter(isTestItem), groupOrder);
  return { templates: tags.filter(isTemplateItem), tests: rest, groups: records };
}

export interface Detail {
  /** Without a heading. */
  readonly tests: readonly LabItem[];
  readonly commonGroup?: TestGroup | undefined;
  readonly supergroups: readonly { readonly label: string; readonly groups: readonly TestGroup[] }[];
  readonly groups: readonly TestGroup[];
}

/** What belongs to the item that is looked at. */
export function arrangeDetail({ tempTags, groupOrder }: Selection): Detail {
  const [active, ...others] = tempTags;
  if (!active || !isTemplateItem(active)) {
    return { tests: active?.type === TAG_TYPES.group ? others : tempTags, supergroups: [], groups: [] };
  }
  const isCommon = active.type === TAG_TYPES.common;
  const containers = others.filter(({ type }) => type === TAG_TYPES.group || (type === TAG_TYPES.common && !isCommon));
  const { records, rest } = underGroups(containers, others.filter(isTestItem), groupOrder);
  const labels = new Set(records.flatMap(({ tag }) => tag.superLabel ?? []));
  const hasSuper = !isCommon || labels.size > 1;
  const byOrder = (one: GroupWithTag, other: GroupWithTag) => (one.tag.superOrder ?? 0) - (other.tag.superOrder ?? 0);
  return {
    tests: isCommon ? [] : rest,
    commonGroup: isCommon && rest.length > 0 ? { tag: { label: active.label }, subtags: rest } : undefined,
    supergroups: hasSuper
      ? [...labels].map((label) => ({ label, groups: records.filter(({ tag }) => tag.superLabel === label).toSorted(byOrder) }))
      : [],
    groups: records.filter(({ tag }) => tag.type === TAG_TYPES.group && !(hasSuper && tag.superLabel)),
  };
}

export type FormCell =
  { readonly html: string; readonly rowSpan?: number } | { readonly item: LabItem; readonly subtags: readonly LabItem[] } | undefined;

export interface FormTable {
  readonly title?: string | undefined;
  readonly rows: readonly (readonly FormCell[])[];
}

function tableOf(layout: FormLayout, shown: ReadonlyMap<string, LabItem>): FormTable {
  const find = (ids: readonly string[]) => ids.flatMap((id) => shown.get(id) ?? []);
  const waiting = find(cellIds(layout)).flatMap((item): FormCell[] => {
    const subtags = find(membersOf(item));
    return [{ item, subtags }, ...subtags.map((member) => ({ item: member, subtags: [] }))];
  });
  const columns = Array.from({ length: layout.cols }, (_, column) =>
    Array.from({ length: layout.rows }, (_, row): FormCell => {
      const html = layout.cells?.[`${column + 1}@${row + 1}`];
      return html === undefined ? waiting.shift() : { html };
    }),
  );
  columns.at(-1)?.push(...waiting);
  const rows = Array.from({ length: Math.max(...columns.map(({ length }) => length)) }, (_, row) => columns.map((column) => column[row]));
  let start = 0;
  for (const { endRow, text } of layout.labels ?? []) {
    rows[start]?.unshift({ html: text, rowSpan: endRow - start });
    start = endRow;
  }
  return { title: layout.title, rows };
}

/** The tables of the paper form, filled from what belongs to the form. */
export function arrangeForm({ tempTags }: Selection): readonly FormTable[] {
  const shown = new Map(tempTags.map((item) => [item.id, item]));
  return FORM_LAYOUTS.map((layout) => tableOf(layout, shown));
}
