import type { SearchItem } from 'shared/search-result';
import { classStyling } from '#configs/search-classes';

/** The Material icon of a search result's class. */
export function classToIcon(item: SearchItem | null | undefined): string | null {
  if (!item) return null;
  const icon = classStyling[item.classId]?.icon;
  return (typeof icon === 'function' ? icon(item) : icon) || null;
}
