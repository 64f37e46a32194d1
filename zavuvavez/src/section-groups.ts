import { END_GROUP_ON_OTHER_GROUP, type Section } from './sections.ts';

/** Of the sections that stand after a group's head those that belong to it. */
export function membersOfGroup<E extends Element>(
  head: Section,
  after: readonly E[],
  typeOf: (section: Element) => Section | undefined,
): readonly E[] {
  const { endGroupWith } = head;
  const preferred = endGroupWith === END_GROUP_ON_OTHER_GROUP || typeof endGroupWith === 'object' ? false : head.getPreferredSections();
  const endsBefore = (section: Element): boolean => {
    const code = section.getAttribute('data-type') ?? '';
    if (preferred) return !preferred.includes(code);
    return (typeOf(section)?.groupSection ?? false) || (typeof endGroupWith === 'object' && endGroupWith.includes(code));
  };
  const end = after.findIndex(endsBefore);
  return end < 0 ? after : after.slice(0, end);
}
