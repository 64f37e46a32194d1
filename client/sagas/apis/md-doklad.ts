import type { Doklad, DokladRef } from 'shared/requests/invoices';
import { createError } from '#libs/errors';
import { ofMonth } from '#sagas/apis/md-month';
import { apiS } from '#services/endpoints';

export const fetchDoklad = (wanted: object | string): Promise<unknown> =>
  typeof wanted === 'string' ? apiS.ask('GET doklads/:id', {}, { at: { id: wanted } }) : apiS.ask('GET doklads', wanted);

/** The documents of a closing, by insurer and kind of batch. */
export async function fetchDoklady(ref: DokladRef): Promise<Doklad[]> {
  const found = await apiS.ask('GET doklads', { filter: { where: { ref } } });
  const wanted = found.filter((document) => !ref.zp || String(document.ref.zp) === String(ref.zp));
  if (wanted.length === 0) throw createError('Žiadne doklady nespĺňajú vami zadané požiadavky. Uzavreli ste mesiac?');
  const keyOf = (document: Doklad) => [document.ref.zp, document.ref.charakterDavky].filter((part) => part !== undefined).join('/');
  return wanted.sort((one, other) => (keyOf(one) < keyOf(other) ? -1 : keyOf(one) > keyOf(other) ? 1 : 0));
}

export const destroyDoklady = async (month: string): Promise<unknown> => apiS.ask('DELETE doklads', ofMonth(month));

// --- Number series --------------------------------------------------------------------------------------------------

export const fetchSequencesListForPzs = (pzsId: string) => apiS.ask('GET sequences', { pzsId });

/** The series goes on behind `start`; with `onlyForward` not from further back than it is. */
export const setN = (
  pzsId: string | null,
  sequenceName: string,
  sequencePattern: string,
  start: number,
  { date, onlyForward }: { readonly date?: string | undefined; readonly onlyForward?: boolean } = {},
) => apiS.ask('PATCH sequences/setN', { pzsId, sequenceName, sequencePattern, start, date, onlyForward });

/** The next number of a series. With `simulate` it is only looked at, and somebody else may get it. */
export const fetchSequence = (
  sequenceName: string,
  sequencePattern: string,
  date: string | undefined,
  start: number,
  perIco = false,
  simulate?: boolean,
) => apiS.ask('GET sequences/sequence', { sequenceName, sequencePattern, date, start, perIco, simulate });

/** Takes numbers of a series, which nobody else gets. */
export const postSequence = (sequencePattern: string, date: string, start = 0, count = 1, perIco = false) =>
  apiS.ask('POST sequences/sequence', { sequencePattern, date, start, count, perIco });
