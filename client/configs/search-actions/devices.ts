import { lastKeyStroke } from '#configs/hotkeyConfig';
import { closeSearchBar, type SearchActions } from '#configs/search-actions/base';

/** Devices that bring measured values. */
export const devices: SearchActions = {
  actions: {
    zdroj: [
      {
        id: 'get-data',
        label: 'Načítať údaje',
        icon: 'devices',
        keyShortcut: lastKeyStroke('devicesGetData'),
        isAvailable: ([{ actionFn }]) => Boolean(actionFn),
        callback: ([item], { focusedIndex }) => {
          closeSearchBar(focusedIndex);
          return (item.actionFn as () => Promise<void>)();
        },
      },
    ],
  },
  default: { zdroj: () => 'get-data' },
};
