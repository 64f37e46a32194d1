import type { SearchItem } from 'shared/search-result';
import { classStyling } from '#configs/search-classes';

/** The second icon of a search result, for `VeskIcon`: a drug's form. */
export const secClassToIcon = (item: SearchItem | null | undefined): string | null =>
  (item && classStyling[item.classId]?.secIconCallback?.(item)) || null;
