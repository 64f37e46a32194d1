import { globalState } from '#libs/store';
import { selRouteName } from '#reducers/app';
import { openDialog } from '#services/dialogs';
import { offered } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';

const onlineBooking: PrintDescriptor = {
  id: 'tvk-rezervacia',
  title: 'Objednanie cez Tavrik',
  isDisabled: (_data, { cStore }) => (selRouteName(cStore) === 'calendar' ? offered() : 'available only on calendar'),
  executeReport: async () => {
    const { PromptTvkReservation } = await import('#resources/components/prompt-tvk-reservation.tsx');
    if (selRouteName(globalState()) === 'calendar') await openDialog(PromptTvkReservation, undefined);
  },
};

export default onlineBooking;
