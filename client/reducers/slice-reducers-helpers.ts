import type { StoreKey } from '#libs/record-ids';
import type { UserAction } from '#libs/user-action';
import calculateHrVisibility from '#reducers/calculate-hr-visibility';
import type { CurrentUserState } from '#reducers/current-user';
import { applyPermissionsFilter } from '#reducers/permissions-filter';
import { applyFilters, type SessionsFilter } from '#reducers/session-filters';

/** The record with some members replaced; the record itself when it already holds these values. */
export const change = <T extends object>(record: T, members: Partial<T>): T =>
  (Object.keys(members) as (keyof T)[]).every((key) => Object.hasOwn(record, key) && Object.is(record[key], members[key]))
    ? record
    : { ...record, ...members };

/** The record without a member; the record itself when it has none of that name. */
export function withoutMember<T extends object>(record: T, key: keyof T): T {
  if (!Object.hasOwn(record, key)) return record;
  const { [key]: _removed, ...rest } = record;
  return rest as T;
}

/** The new list, or the old one when both hold the same values. */
const keepList = <T>(old: readonly T[], next: readonly T[]): readonly T[] =>
  old.length === next.length && old.every((value, index) => value === next[index]) ? old : next;

export type SortOrder = 'asc' | 'desc';

/** What a collection writes into its records. */
export interface CollectionItem {
  /** How much of the record the user may see: a `v` of `dekurzRenderers`. */
  readonly '@vis'?: string;
}

/** Records that are shown as a list: which of them, in which order and how. */
export interface Collection<T extends CollectionItem> {
  /** The records by store key. Their order is in `list`: objects move keys that look like numbers to the front. */
  readonly items: Readonly<Record<string, T>>;
  /** All keys, in display order. */
  readonly list: readonly StoreKey[];
  /** The keys to show, in display order. */
  readonly storeKeys: readonly StoreKey[];
  readonly expandedItems: readonly StoreKey[];
  /** The renderer chosen for a record: a `v` of `dekurzRenderers`. */
  readonly itemRenderers: Readonly<Record<string, string>>;
  readonly sortOrder: SortOrder;
  /** Entries that the flag filter holds back, and that filter. */
  readonly filterItems?: Readonly<Record<string, T>>;
  readonly filterFlag?: SessionFlag | null;
}

/** A flag by which entries can be filtered. */
export interface SessionFlag {
  readonly label: string;
  readonly value: number;
}

export const emptyCollection: Collection<never> = {
  items: {},
  list: [],
  storeKeys: [],
  expandedItems: [],
  itemRenderers: {},
  sortOrder: 'desc',
};

/** What decides which records are shown. */
export interface Visibility {
  readonly currentUser: CurrentUserState;
  readonly filter: SessionsFilter;
}

const timeOf = (value: unknown): number => (value ? new Date(value as string | Date).getTime() || 0 : 0);
const isUtc = (value: unknown): value is string => typeof value === 'string' && value.length === 24 && value.endsWith('Z');

/** Whether one time is after another. Stored times are written alike, so their texts compare like themselves, and much faster. */
const isAfter = (one: unknown, other: unknown): boolean => (isUtc(one) && isUtc(other) ? one > other : timeOf(one) > timeOf(other));

function isSorted<T extends object>({ items, list, sortOrder }: Collection<T>, field: keyof T): boolean {
  let last: unknown;
  for (const [index, key] of list.entries()) {
    const item = items[key];
    if (!item) return false;
    const time = item[field];
    if (index > 0 && (sortOrder === 'asc' ? isAfter(last, time) : isAfter(time, last))) return false;
    last = time;
  }
  return list.length === Object.keys(items).length;
}

/**
 * All keys by time; those of the same time in the order in which they came, and with "desc" all in reverse. A list that is
 * right already stays: saving an entry must not turn over those around it.
 */
function sortedKeys<T extends object>(node: Collection<T>, field: keyof T): readonly string[] {
  if (isSorted(node, field)) return node.list;
  const times = new Map(Object.entries(node.items).map(([key, item]) => [key, timeOf(item[field])]));
  const keys = [...times.keys()].sort((one, other) => (times.get(one) ?? 0) - (times.get(other) ?? 0));
  return node.sortOrder === 'asc' ? keys : keys.reverse();
}

function markVisibility<T extends CollectionItem>(items: Readonly<Record<string, T>>, user: CurrentUserState): Readonly<Record<string, T>> {
  let marked: Record<string, T> | undefined;
  for (const key of Object.keys(items)) {
    const item = items[key] as T;
    const visibility = calculateHrVisibility(user, item);
    if (item['@vis'] === visibility) continue;
    marked ??= { ...items };
    marked[key] = { ...item, '@vis': visibility };
  }
  return marked ?? items;
}

/** What can be done with a collection. Each function answers the new node, or the given one when nothing changed. */
export const aCollection = {
  /** A collection of these records, the last of each key. It shows nothing until it is rebuilt. */
  of: <T extends CollectionItem>(records: readonly T[], keyField: keyof T, sortOrder: SortOrder): Collection<T> => ({
    ...emptyCollection,
    items: Object.fromEntries(records.map((record) => [String(record[keyField]), record])),
    sortOrder,
  }),

  /** Brings visibility, order and shown keys up to date with the records. Without a sort field they stay as they came. */
  rebuildOrderAndFilter<T extends CollectionItem>(
    node: Collection<T>,
    { currentUser, filter }: Visibility,
    sortField?: keyof T,
  ): Collection<T> {
    const items = markVisibility(node.items, currentUser);
    const list = keepList(node.list, sortField ? sortedKeys({ ...node, items }, sortField) : Object.keys(items));
    const storeKeys = keepList(node.storeKeys, applyFilters(items, applyPermissionsFilter(items, list), filter));
    return items === node.items && list === node.list && storeKeys === node.storeKeys ? node : { ...node, items, list, storeKeys };
  },

  insertItem: <T extends CollectionItem>(node: Collection<T>, key: string, item: T): Collection<T> =>
    change(node, { items: change(node.items, { [key]: item }) }),

  /** Moves a record to the id that the server gave it; it stays expanded and keeps its renderer. */
  changeStoreKey<T extends CollectionItem>(node: Collection<T>, oldKey: string, newKey: string): Collection<T> {
    if (!node.items[oldKey] || oldKey === newKey) return node;
    const moved = (keys: readonly string[]) => [...new Set(keys.map((key) => (key === oldKey ? newKey : key)))];
    const movedMember = <V>(record: Readonly<Record<string, V>>) =>
      Object.hasOwn(record, oldKey)
        ? Object.fromEntries(
            Object.entries(record).flatMap(([key, value]) => (key === newKey ? [] : [[key === oldKey ? newKey : key, value]])),
          )
        : record;
    return {
      ...node,
      items: movedMember(node.items),
      list: moved(node.list),
      storeKeys: moved(node.storeKeys),
      expandedItems: moved(node.expandedItems),
      itemRenderers: movedMember(node.itemRenderers),
    };
  },

  /** Sets the renderer of one record, or with true that of all shown ones. */
  setRenderer<T extends CollectionItem>(node: Collection<T>, key: string | true, renderer: string): Collection<T> {
    const keys = key === true ? node.storeKeys : [key];
    if (keys.every((each) => node.itemRenderers[each] === renderer)) return node;
    return { ...node, itemRenderers: { ...node.itemRenderers, ...Object.fromEntries(keys.map((each) => [each, renderer])) } };
  },

  /** Another order collapses all records. */
  setSortOrder: <T extends CollectionItem>(node: Collection<T>, sortOrder: SortOrder): Collection<T> =>
    change(node, { sortOrder, expandedItems: keepList(node.expandedItems, []) }),

  /** Expands or collapses one record, with `true` expands all shown ones, without a key collapses all. */
  toggleExpanded<T extends CollectionItem>(node: Collection<T>, key?: string | boolean | null, force?: boolean | null): Collection<T> {
    const { expandedItems, storeKeys } = node;
    const next = () => {
      if (!key) return [];
      if (key === true) return storeKeys;
      const others = expandedItems.filter((each) => each !== key);
      const isExpanded = others.length < expandedItems.length;
      const expand = force === undefined ? !isExpanded : Boolean(force);
      if (expand === isExpanded) return expandedItems;
      return expand ? [...expandedItems, key] : others;
    };
    return change(node, { expandedItems: keepList(expandedItems, next()) });
  },
};

/** One action that a speed dial offers. */
export interface SpeedDialItem extends UserAction<[event?: Event]> {
  /** Listed only while the menu is narrowed down to one of them; "special" stands behind "viac akcií ...". */
  readonly tags?: string | readonly string[];
  /** "minor" is grey, "danger" has a red icon. */
  readonly style?: string;
}

/** Actions that can be narrowed down by a tag. */
export interface SpeedDial {
  readonly items: readonly SpeedDialItem[];
  /** Empty for all. */
  readonly tagFilter: string;
}

export const aSpeedDial = {
  /** Other buttons are shown without a filter. */
  setData: (items: readonly SpeedDialItem[] = [], tagFilter = ''): SpeedDial => ({ items, tagFilter }),
  setTag: (node: SpeedDial, tagFilter?: string | null): SpeedDial => change(node, { tagFilter: tagFilter || '' }),
};
