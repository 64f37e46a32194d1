type Path = readonly (string | number)[];

/** Gives the new value of a plain member; nothing removes it. */
export type MapLeaf = (value: unknown, key: string | number, path: Path) => unknown;

/** Gives the new value of a record or list, nothing to remove it, or calls `descend` to have its members rewritten instead. */
export type MapNode = (value: object, key: string | number, path: Path, descend: () => void) => unknown;

/** A record or a list: what has members. Dates are values. */
export const isNode = (value: unknown): value is object => typeof value === 'object' && value !== null && !(value instanceof Date);

/** Rewrites the members of a record at every depth, in place. Lists stay as they are unless `mapLists` is set. */
export default function deepMap<T>(record: T, leaf?: MapLeaf, node?: MapNode, mapLists = false, path: Path = []): T {
  const rewritten = (value: unknown, key: string | number): unknown => {
    const at = [...path, key];
    if (!isNode(value)) return leaf ? leaf(value, key, at) : value;
    let descends = !node;
    const replaced = node?.(value, key, at, () => {
      descends = true;
    });
    return descends ? deepMap(value, leaf, node, mapLists, at) : replaced;
  };
  if (Array.isArray(record)) {
    return mapLists ? (record.map(rewritten).filter((item) => item !== undefined) as T) : record;
  }
  const members = record as { [key: string]: unknown };
  for (const key of Object.keys(members)) {
    const value = rewritten(members[key], key);
    if (value === undefined) delete members[key];
    else members[key] = value;
  }
  return record;
}
