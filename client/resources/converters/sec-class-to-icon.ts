import { classStyling } from '#configs/search-classes';
import type { SearchItem } from '#reducers/search';

/** The second icon of a search result, for `VeskIcon`: a drug's form. */
export const secClassToIcon = (item: SearchItem | null | undefined): string | null =>
  (item && classStyling[item.classId]?.secIconCallback?.(item)) || null;
