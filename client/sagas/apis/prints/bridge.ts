import type { PrintedPart, PrintPageRequest } from 'shared/print';

// What print windows of the desktop program ask of this page. In a browser they call the window functions themselves.

/** By the name of the window function: the members of the request that are its arguments. */
const requests = {
  qvMsgPrint2Ui: ['action', 'payload'],
  qvOpenDocById: ['docId', 'targetMode'],
  qvDispatchSearch: ['query', 'follow', 'followParams', 'context', 'contextParams'],
  qvSetActivePrintProfile: ['profileId'],
  qvOpenPrintWindow: ['data', 'opts'],
  qvDispatchUiMessage: ['text', 'id', 'processId', 'severity', 'modal'],
  qvPrintPaged: ['partIdx', 'partsCount', 'message', 'opts'],
  qvSaveToDisk: ['files', 'finalMessage'],
  qvGetTemplates: ['tags'],
  qvFetchPatient: ['id'],
  qvListGrids: [],
  qvSheetToGrid: ['file', 'sheet'],
  qvGridRowDetails: ['action', 'rowId'],
  qvRequestToMd: ['type', 'url', 'payload'],
  qvOpenQueryBuilder: ['config'],
  qvPatientSummary: [],
  qvPatientLiekovaKarta: ['patientId'],
  qvMailAttachmentAction: ['action', 'id', 'options'],
  qvAbortAllDialogs: [],
  qvPatientOverviewAction: ['def', 'patientLoaded'],
} as const satisfies Readonly<Record<string, readonly string[]>>;

type Request = Readonly<Record<string, unknown>> & Partial<PrintPageRequest>;
type WindowFunctions = Readonly<Record<string, (...given: readonly unknown[]) => unknown>>;

/** After these the user goes on in this window, unless he prints from one that stays open. */
const leadingHere = new Set(['qvOpenDocById', 'qvDispatchSearch', 'qvDispatchUiMessage', 'qvPrintPaged', 'qvPrintAll', 'qvSaveToDisk']);

/** What whoever asks gets when there is no answer. */
const withoutAnswer: Readonly<Record<string, unknown>> = { qvGetTemplates: [], qvOpenQueryBuilder: false };

async function callFunction(name: string, given: readonly unknown[]): Promise<unknown> {
  try {
    const answer = await (window as unknown as WindowFunctions)[name]?.(...given);
    // An error can't travel; its words can.
    return JSON.parse(JSON.stringify(answer ?? null, (_key, value) => (value instanceof Error ? value.message : value))) ?? undefined;
  } catch (error) {
    console.error(`${name} failed for a print window`, error);
    return withoutAnswer[name];
  }
}

/** Every request is answered once, and only to the window that asked. */
export function listenToPrintWindows(): void {
  const { host } = globalThis;
  if (!host) return;
  const listen = (name: string, argumentsOf: (request: Request) => readonly unknown[]) =>
    host.bus.on(name, async (request: Request | undefined, from) => {
      const { requestId, ...given } = request ?? {};
      const isQuestion = name === 'qvOpenQueryBuilder'; // the user answers it here, and goes on where he was
      if (isQuestion) host.send('ui-window-focus');
      const data = await callFunction(name, argumentsOf(given));
      if (requestId) host.bus.emit(`re:${name}`, { requestId, data }, from);
      if (isQuestion) host.send('ui-window-focus', { name: from });
      if ((leadingHere.has(name) && !given.quickPrint) || given.focusMainWindow) host.send('ui-window-focus');
    });
  for (const [name, members] of Object.entries(requests)) listen(name, (request) => members.map((member) => request[member]));
  listen('qvPrintAll', (request) => [request]);
  host.on('ui-print-wait-next', (part: PrintedPart) => host.bus.emit('ui-print-wait-next', part, part.printWindowName));
}
