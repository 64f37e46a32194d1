import type { SectionMask } from 'shared/entry-json';
import type { StoreState } from '#reducers/index';
import { action, reducer } from '#reducers/slice';

/** The detail of a code-list item opened from the search bar, and how the history masks sections. */
export interface DetailState {
  readonly loading: boolean;
  readonly show: boolean;
  readonly sourceId: string | null;
  readonly itemId: string | null;
  readonly data: unknown;
  readonly error: unknown;
  /** The view mask by section code. */
  readonly mask: Readonly<Record<string, SectionMask>>;
  /** What applies to sections that the mask doesn't name. */
  readonly maskDefault: SectionMask;
}

interface DetailItem {
  readonly sourceId?: string;
  readonly itemId?: string;
}
export const redDetailGetEmit = action<DetailItem | undefined>('RED_DETAIL_GET_EMIT');
export const sagaDetailGetEmit = action<DetailItem>('SAGA_DETAIL_GET_EMIT');
export const redDetailGetResponse = action<{ readonly error?: unknown; readonly [member: string]: unknown } | undefined>(
  'RED_DETAIL_GET_RESPONSE',
);
export const redDetailChangeMask = action<DetailState['mask']>('RED_DETAIL_CHANGE_MASK');

const initial: DetailState = {
  loading: false,
  show: false,
  sourceId: null,
  itemId: null,
  data: null,
  error: null,
  mask: {},
  maskDefault: { hideEmpty: true, hide: false, collapse: false, priority: 0 },
};

export const detail = reducer(initial, (on) => {
  on(redDetailGetEmit, (state, item) => {
    if (item) Object.assign(state, item, { loading: true, data: null });
  });
  on(redDetailGetResponse, (state, answer) => {
    if (!answer) return;
    if (answer.error) Object.assign(state, { error: answer.error, loading: false, data: null });
    else Object.assign(state, { error: null, show: true, loading: false, data: answer });
  });
  on(redDetailChangeMask, (state, mask) => {
    state.mask = mask;
  });
});

export const selHistoryMask = (state: StoreState): DetailState['mask'] => state.detail.mask;
export const selHistoryMaskDefault = (state: StoreState): SectionMask => state.detail.maskDefault;
export const selCurrentDetailState = (state: StoreState): DetailState => state.detail;
