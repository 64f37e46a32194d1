import type { PatientSummary } from 'shared/patient-summary';
import { vaccines } from 'shared/summary/pedo-oc';
import type { Chip } from './summary-chips/chip.ts';
import { chipDefinitions } from './summary-chips/definitions.ts';
import type { LinkedTemplates } from './summary-chips/menu-builder.ts';
import { chipTransformations } from './summary-chips/transformations.ts';

interface Template {
  readonly title?: string;
  readonly tags?: readonly string[] | string;
}

/** The tags by which a template offers itself on a chip. */
const links = new Set([
  ...vaccines.map((id) => `oc-${id.toLowerCase()}`),
  ...Object.values(chipDefinitions).flatMap(({ linkVzor = [] }) => linkVzor),
]);

/** The templates that chips offer, by the tag that links them. */
export function linkedTemplates(rows: readonly { readonly id: string; readonly doc?: Template | undefined }[]): LinkedTemplates {
  const found = new Map<string, { id: string; title: string }[]>();
  for (const { id, doc = {} } of rows)
    for (const tag of [doc.tags ?? []].flat())
      if (links.has(tag)) found.set(tag, [...(found.get(tag) ?? []), { id, title: doc.title ?? '' }]);
  return found;
}

/** The chips of one part of the summary. One that can't be made costs only itself. */
export function chipsOf(key: string, summary: PatientSummary, templates: LinkedTemplates, specialization?: string): readonly Chip[] {
  const transform = Object.hasOwn(chipTransformations, key) ? chipTransformations[key] : undefined;
  if (!transform) return [];
  try {
    return transform(summary[key], { key, summary, templates, specialization });
  } catch (error) {
    console.error(`the part ${key} of the summary can not be shown`, error);
    return [];
  }
}
