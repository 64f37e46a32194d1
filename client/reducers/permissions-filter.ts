import { dekurzRenderers } from 'shared/cs/entries';

/** The keys whose records aren't hidden from the user. */
export const applyPermissionsFilter = (
  items: Readonly<Record<string, { readonly '@vis'?: string }>>,
  keys: readonly string[],
): readonly string[] => keys.filter((key) => items[key]?.['@vis'] !== dekurzRenderers.hidden.v);
