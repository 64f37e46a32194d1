import type { MdSagaState, PageState } from 'shared/md';
import { isSameRecord, type StoreKey } from '#libs/record-ids';

declare global {
  /** Id of this page's push connection; the server tells pages apart by it. */
  var qvSparkId: string | undefined;
}

const holders = (holds: MdSagaState | undefined, storeKey: StoreKey | null | undefined): PageState[] =>
  Object.entries(holds ?? {}).flatMap(([spark, page]) =>
    storeKey && spark !== globalThis.qvSparkId && isSameRecord(page.sessionId, storeKey) ? [page] : [],
  );

/** What another page that has the entry open says of itself, or false. */
export const isSessionActiveSomewhere = (holds: MdSagaState | undefined, storeKey: StoreKey | null | undefined): PageState | false =>
  holders(holds, storeKey)[0] ?? false;

/** The page of another user who works on the entry. The same user may have it open in two windows. */
export const otherHolder = (holds: MdSagaState | undefined, storeKey: StoreKey, userName: string): PageState | undefined =>
  holders(holds, storeKey).find(({ user }) => user !== userName);

export const isHeldByOthers = (holds: MdSagaState | undefined, storeKey: StoreKey, userName: string): boolean =>
  otherHolder(holds, storeKey, userName) !== undefined;
