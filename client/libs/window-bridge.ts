import { serverInfo } from '#configs/serverInfo';
import { isAnswered } from '#libs/answered-actions';
import { openPrompt } from '#libs/dialogs';
import { qvEzdravieDetailVysetrenia, qvEzdravieVysetrenieRemove } from '#libs/examinations';
import { rowsOf } from '#libs/message-buttons';
import { takeMessageEvents } from '#libs/open-message';
import { qvOpenQueryBuilder } from '#libs/popups.tsx';
import { dispatch, globalState } from '#libs/store';
import { qvDispatchSearch, qvMsgPrint2Ui, qvOpenPdf } from '#libs/window-functions';
import { redSetActivePrintProfile } from '#reducers/app';
import { selCurrentUser } from '#reducers/current-user';
import { selMessagesButtonById } from '#reducers/messages';
import { sagaPatientEzdravieUseVl, selCurrentPatientId, selCurrentPatientSummary } from '#reducers/patient';
import { mdListGrids, mdSheetToGrid } from '#sagas/apis/md-dashboard';
import { fetchPatient } from '#sagas/apis/md-patient';
import { abortAllDialogs } from '#services/dialogs';
import { apiS } from '#services/endpoints';

/** The templates with one of the tags, hidden ones too; without tags all. */
async function qvGetTemplates(tags?: string | readonly string[]): Promise<readonly unknown[]> {
  const { templatesRepo } = await import('#sagas/apis/templates');
  return templatesRepo.findAll(false, true, tags);
}

/** The rows of the open patient's medication card, when the insurer has sent one. */
function qvPatientLiekovaKarta(patientId: string): unknown {
  const state = globalState();
  return (patientId === selCurrentPatientId(state) && rowsOf(selMessagesButtonById('liekovaKarta')(state))) || false;
}

interface OverviewAction {
  readonly action?: string;
  readonly payload?: { readonly type?: string; readonly payload?: unknown } & Readonly<Record<string, unknown>>;
}

/** What the overview of a patient asks for. Another patient is opened only when the user agrees, or always wants it so. */
async function qvPatientOverviewAction({ action, payload }: OverviewAction = {}, noConfirm = false): Promise<void> {
  if (!payload || (action !== 'openPatient' && action !== 'reduxAction')) return console.warn('not supported action', action);
  const isOpening = action === 'openPatient';
  const asks = isOpening && !noConfirm && !Number(selCurrentUser(globalState()).prefs?.overviewLoadPatient ?? 0);
  const { wasCancelled } = asks
    ? await openPrompt({ body: 'Je potrebné nahrať dáta iného pacienta. Pokračovať ?' })
    : { wasCancelled: false };
  if (wasCancelled) return;
  abortAllDialogs();
  if (isOpening) {
    const { query, follow, followParams, context, contextParams } = payload as Record<string, never>;
    qvDispatchSearch(query as never, follow, followParams, context, contextParams);
  } else if (payload.type) qvMsgPrint2Ui(payload.type, payload.payload);
}

/** What print windows, embedded pages and scripts of the host call by name, beside the window functions of general use. */
const functions = {
  /** Makes everything that speaks of a patient unreadable while a picture for the support is taken. */
  qvDoingScreenshot: (isTaken: unknown): void => void document.body.classList.toggle('gdpr-safe', isTaken === true),
  qvSetActivePrintProfile: (profileId: string | null): void => void dispatch(redSetActivePrintProfile({ profileId })),
  qvPatientSummary: () => selCurrentPatientSummary(globalState()) ?? false,
  qvFetchPatient: fetchPatient,
  qvListGrids: mdListGrids,
  qvSheetToGrid: mdSheetToGrid,
  qvOpenQueryBuilder,
  qvRequestToMd: apiS.request,
  qvGetTemplates,
  qvPatientLiekovaKarta,
  qvPatientOverviewAction,
};

/** What a page in one of our frames tells. */
interface FrameMessage {
  readonly action?: string;
  readonly pdf?: string;
  readonly payload?: unknown;
}

/** Only our own pages and those of the data server are listened to. */
async function onMessage({ data, origin, source }: MessageEvent<FrameMessage | undefined>): Promise<void> {
  const own = [location.origin, new URL(serverInfo.endpointUrl, location.href).origin];
  if (!own.includes(origin) || !data?.action) return;
  if (data.action === 'pdfPrint') qvOpenPdf(data.pdf ?? '', { base64: true });
  else if (data.action === 'detailVysetrenia') {
    if (data.payload) await qvEzdravieDetailVysetrenia(String(data.payload));
  } else if (data.action === 'evysetrenieRemove') {
    const res = await qvEzdravieVysetrenieRemove(data.payload ?? {});
    source?.postMessage({ res }, { targetOrigin: origin });
  } else if (data.action === 'evysetrenieUseVl' && isAnswered(sagaPatientEzdravieUseVl.type)) {
    abortAllDialogs();
    dispatch(sagaPatientEzdravieUseVl(data.payload as never));
  } else console.warn('Unknown action from iframe', data.action);
}

/** The browser's own completion would offer one patient's data for another. */
function onFocus({ target }: FocusEvent): void {
  if (target instanceof Element && target.matches('input, select, textarea')) target.setAttribute('autocomplete', 'off');
}

/** Opens the page to other windows, to frames and to what messages ask for. It stays so for the page's life. */
export function openWindowBridge(): void {
  Object.assign(window, functions);
  window.addEventListener('message', onMessage);
  window.addEventListener('focusin', onFocus);
  takeMessageEvents();
}
