import type { Section } from './sections.ts';

let catalogue: (() => readonly Section[]) | undefined;

/**
 * The section catalogue gives its kept list here when it is loaded (`registerCatalogue(getVeskSections)`). The catalogue is
 * built of sections and fields, and these convert entries with the catalogue: only this file stands between them.
 */
export function registerCatalogue(sections: () => readonly Section[]): void {
  catalogue = sections;
}

/** The section types that serve where a caller has no list of its own. */
export function catalogueSections(): readonly Section[] {
  if (!catalogue) throw new Error('No section catalogue is loaded');
  return catalogue();
}
