import type { SearchItem } from 'shared/search-result';
import { classStyling } from '#configs/search-classes';

/** The style class of a search result's icon: "warn" for a drug to be careful with. */
export const classToIconStyle = (item: SearchItem | null | undefined): string | null =>
  (item && classStyling[item.classId]?.iconWarningColor?.(item)) || null;
