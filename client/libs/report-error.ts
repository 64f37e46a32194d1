import { createError, extendError, type Failure, type FailureDetails, LOST_CONNECTION, normalizeError } from '#libs/errors';
import { dispatch } from '#libs/store';
import { sagaHandleError } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';
import UiMsg from '#resources/UiMsg';

// Every call fails alike then, so there is one message for all of them. It goes by itself.
const general = ['no-answer', 'not-authorized'];
const GENERAL_TIME = 10_000;

/**
 * Reports the failure of a server call under the caller's key, and answers it as an error. The user sees what the server meant
 * for him, and that the connection or the login is lost; anything else is for the console.
 */
export async function handleErrorFromApi(
  key: string,
  failure: unknown,
  extra?: { readonly details?: FailureDetails },
): Promise<Failure | UiMsg | undefined> {
  if (failure instanceof UiMsg) {
    dispatch(
      redAddUiMessage(
        failure
          .key(key)
          .important()
          .dialog({ ...failure.payload.dialog, only: true }).payload,
      ),
    );
    return failure;
  }
  const error = await (extra ? extendError(failure, extra) : normalizeError(failure));
  if (!error) {
    dispatch(sagaHandleError({ key, error: null }));
    return undefined;
  }
  const { message, details } = error;
  if (details.context && general.includes(details.context)) {
    dispatch(sagaHandleError({ key: details.context, error: { message, details: { autoremove: GENERAL_TIME, ...details } } }));
  } else if (details._md && message) dispatch(sagaHandleError({ key, error: { message, details } }));
  else console.error(key, error);
  return error;
}

/** Loads a part of the program that the first page does without. While the server that has it is away, the user is told. */
export async function loadPart<T>(load: () => Promise<T>): Promise<T | undefined> {
  try {
    return await load();
  } catch (error) {
    console.error('a part of the program was not loaded', error);
    await handleErrorFromApi('no-answer', createError(LOST_CONNECTION, { context: 'no-answer' }));
    return undefined;
  }
}
