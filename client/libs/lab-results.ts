import type { DekurzJSON } from 'shared/entry-json';
import { dekurzToText, type LabTransform } from 'zavuvavez/dekurz-to-text';
import { selConfigLabDef } from '#reducers/current-user';
import type { StoreState } from '#reducers/index';

/** The laboratory results of an entry as plain text, and nothing else that stands in it. */
export function labResultsAsText(data: DekurzJSON, state: StoreState): string {
  const results = Object.fromEntries(Object.entries(data).filter(([code]) => code === 'b-lv' || code === 'lv'));
  return dekurzToText(results, false, selConfigLabDef(state) as LabTransform | false);
}
