import { environment } from '#configs/environment';
import { serverInfo } from '#configs/serverInfo';
import { type Path, path } from '#services/endpoints';
import { getAccessToken } from '#services/stored-login';

// The exchange service, where practices publish free times and patients book them.

/** What a patient can come for. */
export interface BookingType {
  readonly title: string;
  /** The calendar's id at the service. */
  readonly cal?: string | undefined;
  readonly max?: unknown;
  readonly days?: unknown;
}

/** A time that can be booked. */
export interface Slot {
  readonly id: string;
  readonly title: string;
  readonly start: Date;
  readonly end: Date;
}

interface StoredSlot {
  readonly id: string;
  readonly summary: string;
  readonly start: string;
  readonly end: string;
}

export interface SlotAnswer {
  readonly available?: Readonly<Record<string, { readonly slots: readonly StoredSlot[] }>>;
  /** The first free time after the asked week. */
  readonly next?: { readonly start: string } | false;
  readonly prev?: { readonly start: string };
  readonly error?: unknown;
}

export interface Reservation {
  readonly _reservation: {
    readonly id: string;
    readonly idcal: string | undefined;
    /** The minutes of each, beside its start. */
    readonly slots: readonly { readonly id: string; readonly dt: string; readonly m: number }[];
  };
  readonly [member: `_${string}`]: unknown;
}

/** Milliseconds after which a silent service is given up. */
const LONGEST_ANSWER = 30_000;

/** Without an exchange service of its own the program asks its data server. */
async function ask(resource: Path, { query = {}, ...init }: RequestInit & { readonly query?: Readonly<Record<string, unknown>> } = {}) {
  const { kbHost, kbExchangeToken } = environment;
  const given = Object.entries(query).flatMap(([name, value]) => (value === undefined ? [] : [[name, String(value)]]));
  const url = `${kbHost ? `${kbHost}/` : `${serverInfo.endpointUrl}api/`}${resource}${given.length > 0 ? `?${new URLSearchParams(given)}` : ''}`;
  const headers = new Headers(init.body ? { 'content-type': 'application/json' } : {});
  if (!kbHost) headers.set('Authorization', getAccessToken() ?? '');
  else if (kbExchangeToken) headers.set('authtoken', kbExchangeToken);
  return fetch(url, { ...init, headers, signal: AbortSignal.timeout(LONGEST_ANSWER) });
}

async function read<T>(response: Response): Promise<T> {
  if (!response.ok) throw new Error(`the exchange service answers ${response.status}`);
  return response.json();
}

/** What patients can book with a doctor. */
export async function fetchBookingTypes(doctor: string): Promise<readonly BookingType[]> {
  const { obj = [], cal } = await read<{ obj?: readonly BookingType[]; cal?: string }>(await ask(path`kb/exchange/lekar/${doctor}`));
  return obj.map((type) => ({ ...type, cal: type.cal ?? cal }));
}

export const fetchSlots = async (doctor: string, { title, cal, max, days }: BookingType, date: string): Promise<SlotAnswer> =>
  read(await ask(path`kb/exchange/cal`, { query: { lekar: doctor, obj: title, cal, date, max, days } }));

/** Books the times. Answers those that somebody else has taken meanwhile; undefined when all are booked. */
export async function book(reservation: Reservation): Promise<readonly { readonly dt: string }[] | undefined> {
  const response = await ask(path`kb/exchange`, { method: 'POST', body: JSON.stringify(reservation) });
  if (response.status === 410) return ((await response.json()) as { wrong?: readonly { dt: string }[] }).wrong ?? [];
  if (!response.ok) throw new Error(`the exchange service answers ${response.status}`);
  return undefined;
}
