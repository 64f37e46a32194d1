import { reportPriorities } from 'shared/cs/entries';
import { type Given, offered } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';
import { openPortal } from './dovera-epobocka.ts';
import { isBloEnabled } from './helpers.ts';

/** Whether the insurer whose services the practice uses is the patient's. */
export const isInsured = ({ p, u }: Given): boolean => isBloEnabled(u?.identity) && p?.billTo === '24';

const title = 'Dôvera - pomáha';

const careProgramme: PrintDescriptor = {
  title,
  isDisabled: (data) => !isInsured(data as Given) || offered(reportPriorities.patient),
  executeReport: async (item) => openPortal(item, { code: 'DMP1', title }),
};

export default careProgramme;
