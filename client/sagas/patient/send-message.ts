import { buildFullNameFromPatientDoc, getAttachmentPassword } from 'shared/cleverData';
import { patientModes } from 'shared/cs/entries';
import type { IdentityInfo } from 'shared/md';
import type { PatientRecord } from 'shared/records';
import { call, delay, put, select } from 'typed-redux-saga';
import { LOST_CONNECTION } from '#libs/errors';
import { buildRefKey } from '#libs/ref-helpers';
import { sagaHandleError, sagaRealtimeMessageSend, selIsPrimusConnected } from '#reducers/app';
import { selCurrentUser, selCurrentUserIdentity } from '#reducers/current-user';
import {
  type PatientMessage,
  sagaLoadPatientLog,
  type sagaPatientSendMessage,
  selCurrentPatientId,
  selCurrentPatientMode,
} from '#reducers/patient';
import { patientData } from '#resources/models/print-data';
import { PromptSendPatientMessage, type SendMessageModel } from '#resources/patient/send-message.tsx';
import { findMessageTemplates } from '#sagas/apis/message-templates';
import { isHeard } from '#sagas/realtime-sagas';
import { handleErrorFromSaga } from '#sagas/saga-helpers';
import { openDialog } from '#services/dialogs';

const NOTED = 1500;

/** The practice's service sends it. As long as that can't be reached, the user keeps what he has written. */
export function* workSagaPatientSendMessage({ payload }: ReturnType<typeof sagaPatientSendMessage>): Generator<unknown, void> {
  let patient: PatientRecord;
  try {
    patient = (yield* call(patientData, payload._qvAudit.patientId)) as PatientRecord;
  } catch (error) {
    yield* handleErrorFromSaga(buildRefKey('workSagaPatientSendMessage'), error);
    return;
  }
  const { prefs } = yield* select(selCurrentUser);
  const { info } = (yield* select(selCurrentUserIdentity)) ?? {};
  const { allowReplyEmail } = (prefs?.comms_prefs ?? {}) as { readonly allowReplyEmail?: unknown };
  const empty = { to: '', subject: '', body: '', encrypt: true, attachments: [] };
  let message: PatientMessage = { ...empty, ...payload, type: payload.type || 'email', noReply: allowReplyEmail === 0 };
  const model: Omit<SendMessageModel, 'message'> = {
    patientName: buildFullNameFromPatientDoc(patient),
    templates: yield* call(findMessageTemplates),
    password: (info && getAttachmentPassword(info as IdentityInfo, patient)) || '',
  };
  for (;;) {
    const { wasCancelled, output } = yield* call(() => openDialog(PromptSendPatientMessage, { ...model, message }));
    if (wasCancelled || !output) return;
    message = output;
    if (yield* select(selIsPrimusConnected)) {
      yield* put(sagaRealtimeMessageSend({ msg: 'UI_VESKEXCHANGE_SEND', data: { data: message, patient } }));
      if (yield* isHeard()) break;
    } else yield* put(sagaHandleError({ key: 'no-answer', error: { message: LOST_CONNECTION, details: { context: 'no-answer' } } }));
  }

  // Who is looking at the patient's log sees the message there, once the server has noted it.
  yield* delay(NOTED);
  const patientId = yield* select(selCurrentPatientId);
  if (patientId && (yield* select(selCurrentPatientMode)) === patientModes.MODE_COMMUNICATION)
    yield* put(sagaLoadPatientLog({ patientId, type: 'sms,email' }));
}
