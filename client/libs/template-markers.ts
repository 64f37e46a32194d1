import { parseMarkup } from 'zavuvavez/markup';

// Templates are written in an entry's editor: what is to be worked out stands in double braces, "{{p.vek}}". Other signs than
// these are told apart by how the inside begins: "?" a condition, "??" an offer condition, "<" sections from the history.

/** From the opening braces to the first closing ones; the first group is the inside, still as markup. */
export const MARKER = /\{\{(.*?)\}\}/gs;

/** The text that markup shows, with `keepsLines` line by line. */
export const unescapeHtml = (html: string | null | undefined, keepsLines = false): string =>
  parseMarkup(keepsLines ? (html ?? '').replace(/<br\s*\/?>/gi, '\n') : (html ?? '')).textContent ?? '';

/** Editors write blanks that neither expressions nor data know. */
export const withOrdinaryBlanks = (text: string): string => text.replace(/[\u200b\ufeff]/g, '').replaceAll('\u00a0', ' ');

/** What is written in a marker. */
export const insideOf = (html: string): string => withOrdinaryBlanks(unescapeHtml(html)).trim();

/** The condition under which a template with this content is offered, for its `if`; an empty text when it always is. */
export function offerConditionOf(html: string): string {
  const insides = [...html.matchAll(MARKER)].map(([, inside = '']) => insideOf(inside));
  const conditions = insides.flatMap((inside) => (inside.startsWith('??') && inside.slice(2).trim()) || []);
  return [...new Set(conditions)].map((condition) => `(${condition})`).join(' || ');
}
