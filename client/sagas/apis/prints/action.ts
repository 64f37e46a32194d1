import { reportPriorities, reportTypes } from 'shared/cs/entries';
import { dispatch } from '#libs/store';
import { sagaRealtimeMessageSend } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';
import { Busy } from '#services/Busy';
import type { Availability, PrintDescriptor, PrintItem, PrintSetup } from './descriptor.ts';

// What is done in place of a print. The answers of outside services come later, as messages.

type IsDisabled = NonNullable<PrintDescriptor['isDisabled']>;

/** Found among the actions. */
export const offered = (priority: number = reportPriorities.global): Availability => ({ priority, type: reportTypes.akcia });
export const always: IsDisabled = () => offered();

/** Sends a request to a service outside the practice. */
export const ask = (msg: string, data?: object): void => void dispatch(sagaRealtimeMessageSend({ msg, ...(data && { data }) }));

/** What the user has set for an action. */
export const settingsOf = async (item: PrintItem): Promise<PrintSetup> =>
  (await item._getConfigurator?.(item).getConfigJson(item._data, item._followParams?.preset)) ?? {};

/** Has the server do something, and tells when it is done. */
export const toServer =
  (run: () => Promise<unknown>, done: string): NonNullable<PrintDescriptor['executeReport']> =>
  async ({ displayName }) => {
    Busy.on();
    try {
      await run();
      dispatch(redAddUiMessage({ id: displayName, text: done, severity: 1, autoremove: 10_000 }));
    } finally {
      Busy.off();
    }
  };
