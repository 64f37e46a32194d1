import { hrStates, hrSuffix, testHrState } from 'shared/cs/entries';
import type { ServerErrorDetails } from 'shared/md';
import { mergeDeep } from 'shared/merge-deep';

/** What is known about a failure beside its words. All members are optional; those of the server travel along. */
export interface FailureDetails extends ServerErrorDetails {
  readonly id?: string;
  /** HTTP status of a refused request; missing when no answer came. */
  readonly statusCode?: number;
  readonly url?: string;
  /** May be forgiven: the workflow goes on. */
  readonly minor?: boolean;
  /** Shows no message. */
  readonly mute?: boolean;
  readonly severity?: number;
  /** Stands behind the words of the code "emptyHr". */
  readonly text?: string;
  /** Takes the place of the built message. */
  readonly message?: string;
  readonly modal?: Readonly<Record<string, unknown>> | false;
  readonly autoremove?: number;
}

export interface Failure extends Error {
  readonly details: FailureDetails;
}

export const LOST_CONNECTION = 'spojenie so serverom prerušené...';
const LOST_RECORD = 'Snažíte sa o zmeny na dokumente, ktorý medzitým už niekto iný zmazal. Choďte do čakárne a otvorte pacienta znovu.';
export const LOST_LOGIN = 'Nie ste prihlásený, musíte sa odhlásiť a prihlásiť znova.';

const isLostLogin = (message: string, { statusCode }: FailureDetails) => statusCode === 401 && message === 'Authorization Required';

function wordsFor(message: string, details: FailureDetails): string {
  if (details.statusCode === 404 && message.startsWith('No instance with id ')) return LOST_RECORD;
  return isLostLogin(message, details) ? LOST_LOGIN : message;
}

/** An error with details. What the server says in English of a lost record or login is said in the user's language. */
export function createError(message: string | Error = '', details: FailureDetails = {}): Failure {
  const words = typeof message === 'string' ? message : message.message;
  const error = Object.assign(new Error(wordsFor(words, details)), {
    details: isLostLogin(words, details) ? { ...details, context: 'not-authorized' } : details,
  });
  if (message instanceof Error && message.stack) error.stack = message.stack;
  return error;
}

interface ErrorRecord {
  readonly message?: string;
  readonly statusCode?: number;
  readonly details?: ServerErrorDetails;
}

/** What the body of a refused request says, or an empty record. Fails when the body can't be read. */
export const convertResponseToJSON = async (response: Response): Promise<ErrorRecord> => (await response.json())?.error ?? {};

async function fromResponse(response: Response): Promise<Failure> {
  try {
    const { message, statusCode = response.status, details } = await convertResponseToJSON(response);
    return createError(message, { ...details, statusCode, url: response.url });
  } catch (error) {
    console.error('the answer of a failed request can not be read', error);
    return createError('', { statusCode: response.status, url: response.url });
  }
}

/** What the browser says when a part of the program, loaded as it is needed, can't be had, or what its loader says of its styles. */
export const isUnloaded = (error: unknown): boolean =>
  error instanceof Error && /dynamically imported module|^Unable to preload CSS/.test(error.message);

/** Whatever was thrown or answered, as an error with details. Only nothing at all is no failure. */
export async function normalizeError(failure: unknown): Promise<Failure | undefined> {
  if (failure === undefined || failure === null || failure === false) return undefined;
  if (isUnloaded(failure)) return createError(LOST_CONNECTION, { context: 'no-answer' });
  if (failure instanceof Response) return fromResponse(failure);
  if (failure instanceof Error)
    return 'details' in failure && failure.details ? (failure as Failure) : Object.assign(failure, { details: {} });
  const { message, details } = failure as Partial<Failure>;
  return createError(message ?? String(failure), details);
}

/** The failure with further details laid over its own. */
export async function extendError(failure: unknown, extra: { readonly details?: FailureDetails }): Promise<Failure | undefined> {
  const error = await normalizeError(failure);
  if (!error) return undefined;
  const [first, second] = error.stack?.split('\n') ?? [];
  const message = first ? [first, second].filter(Boolean).join(' ') : error.message;
  const extended = createError(message, mergeDeep({}, error.details, extra.details));
  if (error.stack) extended.stack = error.stack;
  return extended;
}

/** Whether a workflow may go on: there is no failure, or one that doesn't matter. */
export const forgiveMinorErrors = (failure: unknown): boolean => !failure || Boolean((failure as Partial<Failure>).details?.minor);

/** Whether the server doesn't have the record any more. An address that it doesn't know, as while it is being replaced, says nothing. */
export function isGone(failure: unknown): boolean {
  const { message, details } = (failure ?? {}) as Partial<Failure>;
  return details?.statusCode === 404 && message === LOST_RECORD;
}

/**
 * Whether a record can't be saved as it is, however often it is sent: it is deleted, closed or somebody else's. What the user can
 * correct, or decides as a conflict of two open versions, is no such refusal.
 */
export function isRefusedForGood(failure: unknown): boolean {
  const { statusCode = 0, context, codes, clientData, serverData } = (failure as Partial<Failure> | undefined)?.details ?? {};
  if (context === 'model-conflict') {
    const { state, type } = (serverData ?? {}) as { readonly state?: number; readonly type?: string };
    const isGranted = Boolean((clientData as { readonly grantSave?: unknown } | undefined)?.grantSave);
    return Boolean(type?.endsWith(hrSuffix.deleted)) || (!isGranted && testHrState(state, hrStates.closed));
  }
  return isGone(failure) || [403, 409].includes(statusCode) || (statusCode === 422 && Object.hasOwn(codes ?? {}, 'patientId'));
}
