import type { SearchItem } from 'shared/search-result';
import hotkeyMap from '#configs/hotkeyMap';
import { closeSearchBar, type ResultAction, type SearchActions } from '#configs/search-actions/base';
import { createCbAppoCreate, createCbAppoDelete, createCbAppoEdit } from '#libs/callback-repo';

/** It is offered, and not booked by anybody yet. */
const isFree = ({ sourceId, itemData }: SearchItem) => sourceId === 'veduvedu' || !(itemData as { readonly id?: string } | undefined)?.id;

const then =
  (start: (item: SearchItem) => () => void): ResultAction['callback'] =>
  ([item], { focusedIndex }) => {
    closeSearchBar(focusedIndex);
    start(item)();
  };

/** Appointments, and free terms for new ones. */
export const calendar: SearchActions = {
  actions: {
    kalendar: [
      {
        id: 'cal-item-edit',
        label: 'Vytvoriť objednávku',
        icon: 'playlist_add_check',
        keyShortcut: hotkeyMap.sbDefaultAction,
        isAvailable: ([item]) => isFree(item),
        callback: then(createCbAppoCreate),
      },
      {
        id: 'cal-item-edit',
        label: 'Upravovať termín',
        icon: 'edit',
        keyShortcut: hotkeyMap.sbDefaultAction,
        isAvailable: ([item]) => !isFree(item),
        callback: then(createCbAppoEdit),
      },
      {
        id: 'cal-item-delete',
        label: 'Zrušiť termín',
        icon: 'delete',
        keyShortcut: hotkeyMap.sbDelete,
        isAvailable: ([item]) => !isFree(item),
        callback: then(createCbAppoDelete),
      },
    ],
  },
  default: { kalendar: () => 'cal-item-edit' },
};
