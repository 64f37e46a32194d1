import { writeText } from './write-html.ts';

/** What the icon of a section's state tells under the pointer, as HTML. */
export function hintForIcon({ classList }: Element, section: Element): string | undefined {
  if (classList.contains('comment')) return writeText(section.getAttribute('data-comment') ?? '');
  if (classList.contains('error')) return 'Sekcia obsahuje chyby';
  if (!classList.contains('sent')) return undefined;
  if (classList.contains('success')) return 'Úspešne odoslané';
  return classList.contains('unknown') ? 'Stav odoslania je neznámy.' : 'Neodoslané';
}
