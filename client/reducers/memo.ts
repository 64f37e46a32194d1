import type { Person } from 'shared/cleverData';
import type { SearchItem } from 'shared/search-result';
import { action } from '#reducers/slice';

// The memo is a short note that an identity keeps about a patient. It is an entry of its own; the store holds nothing of it.

/** Opens the memo of the patient (of the open one by default) for editing; makes it if there is none. */
export const sagaMemoEdit = action<
  { readonly patientId?: string; readonly identity?: string; readonly patientInfo?: Person; readonly searchItem?: SearchItem } | undefined
>('SAGA_MEMO_EDIT');
/** Shows it in a dialog. */
export const sagaMemoView = action<{ readonly patientId?: string; readonly identity?: string } | undefined>('SAGA_MEMO_VIEW');
