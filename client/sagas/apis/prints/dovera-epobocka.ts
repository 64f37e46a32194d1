import { ask, givenTo, offered } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';
import { isBloEnabled } from './helpers.ts';

/** Opens a page of the insurer's portal, where the server logs in. */
export function openPortal(
  item: Parameters<typeof givenTo>[0],
  page: { readonly code: string; readonly title: string; readonly navrh?: object },
) {
  const { p: patient, s: session } = givenTo(item);
  ask('UI_ZP_LOGIN_TOKEN', { patient, session, page });
}

const title = 'Dôvera - Elektronická pobočka';

const branch: PrintDescriptor = {
  id: 'dovera-epobocka',
  title,
  isDisabled: ({ u }) => !isBloEnabled(u?.identity) || offered(),
  executeReport: async (item) => openPortal(item, { code: 'EPPZS', title }),
};

export default branch;
