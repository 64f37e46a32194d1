import type { HelloUser } from 'shared/md';
import { withoutSecrets } from 'shared/without-secrets';
import { aclTestTable, debugOpts, logOutside } from '#libs/debug';
import { openPrompt } from '#libs/dialogs';
import { getVeskHostname } from '#libs/hostname';
import { copyToClipboard } from '#libs/page-helpers';
import { serverIdOf } from '#libs/record-ids';
import { dispatch, globalState } from '#libs/store';
import { flushEditors, getHistoryFocusedSession, getVmRef } from '#libs/view-models';
import { selMdSagaState } from '#reducers/app';
import { selCurrentIdentityCode, selCurrentUser } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import {
  selCurrentPatient,
  selCurrentPatientId,
  selCurrentPatientSessionId,
  selCurrentPatientSessionReportingId,
  selCurrentPatientSummary,
} from '#reducers/patient';
import { Html } from '#resources/components/html.tsx';
import { Icon } from '#resources/components/icon.tsx';
import { sessionDataModel } from '#resources/models/live';
import { InspectorDialog } from '#resources/navigation/components/inspector-dialog.tsx';
import { openSettings } from '#sagas/apis/prints/stored-settings';
import { type DialogController, dialogActive, openDialog } from '#services/dialogs';
import { SectionsEditor } from '#services/sections-editor';

type Texts = Readonly<Record<string, string>>;

/** Of a practice whose records are documents of a database on the same computer. */
const DOCUMENTS = 'http://127.0.0.1:5984';

type Databases = Partial<HelloUser['dbInfo']>;

/** Where the patient, his entry and what belongs to him are in that database. */
function documentLinks({ ambData, ambInfo }: Databases, patientId: string, code: string, identity: string, sessionId: string | null) {
  const page = (db: string, id: string) => `${DOCUMENTS}/_utils/#database/${db}/${encodeURIComponent(id)}`;
  const json = (db: string, id: string) => `${DOCUMENTS}/${db}/${encodeURIComponent(id)}`;
  const [info, memo] = [`${identity}/${code}`, `${patientId}/${identity}`];
  const appointments = `${DOCUMENTS}/amb-appointments/_design/appointment/_view/byPatientId?limit=100&reduce=false&include_docs=true`;
  return {
    ...(ambData && { currentPatientUrl: page(ambData, patientId) }),
    ...(ambData && sessionId && { currentSessionUrl: page(ambData, sessionId) }),
    ...(ambInfo && { patientInfoUrl: page(ambInfo, info), patientInfoJson: json(ambInfo, info) }),
    ...(ambData && {
      patientApposJson: `${appointments}&keys=${encodeURIComponent(JSON.stringify([patientId]))}`,
      patientMemoUrl: page(ambData, memo),
      patientMemoJson: json(ambData, memo),
    }),
  };
}

function overview(): Texts {
  const state = globalState();
  const { dbInfo } = selCurrentUser(state);
  const identity = selCurrentIdentityCode(state) ?? '';
  const patientId = selCurrentPatientId(state);
  const sessionId = selCurrentPatientSessionId(state);
  const resolved = sessionId && serverIdOf(sessionId);
  const code = selCurrentPatient(state)?.code ?? '';
  const companies = Object.entries(state.month.tree).map(([ico, { configFa }]) => `${configFa?.patient?.companyName ?? ''} IČO ${ico}`);
  const fields = {
    hostname: getVeskHostname(),
    client: companies.join('; '),
    currentIdentity: identity,
    currentPatientId: patientId,
    currentSessionId: sessionId,
    currentSessionIdResolved: resolved,
    currentSessionReportingId: selCurrentPatientSessionReportingId(state),
    focusedSessionId: getHistoryFocusedSession(),
    ...(patientId && { currentPatientCode: code, ...documentLinks(dbInfo ?? {}, patientId, code, identity, resolved) }),
  };
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, value ?? '']));
}

function dumps(): Texts {
  const state = globalState();
  const summary = selCurrentPatientSummary(state);
  const form = SectionsEditor.pending()?.read?.();
  const isWritten = Boolean(getVmRef('session')) && Boolean(sessionDataModel.values.content);
  const values = {
    mdSagaState: selMdSagaState(state),
    ...(summary && { summary }),
    storeDump: state,
    ...(form && { sectionEditor: form }),
    ...(isWritten && { editorJson: sessionDataModel.toJson().data, editorSource: sessionDataModel.values.content }),
  };
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, JSON.stringify(withoutSecrets(value), null, '\t')]));
}

const Copy = ({ text }: { readonly text: string }) => (
  <button type="button" title="copy to clipboard" onClick={() => copyToClipboard(text)}>
    <Icon name="content_copy" />
  </button>
);

const Inspection = ({ fields, texts }: { readonly fields: Texts; readonly texts: Texts }) => (
  <div className="store-state">
    <h3>
      state inspector sparkId: <b>{globalThis.qvSparkId}</b>
    </h3>
    {Object.entries(fields).map(([name, value]) => (
      <div key={name}>
        <Copy text={value} /> {name} = <b>"{value}"</b>
      </div>
    ))}
    {Object.entries(texts).map(([name, text]) => (
      <div key={name}>
        <Copy text={text} /> <b>{name}</b>
        <textarea readOnly aria-label={name} value={text} />
      </div>
    ))}
  </div>
);

const SETTINGS = 'premazať indexedDb:settings';
const tell = (text: string) => dispatch(redAddUiMessage({ text }));

async function forgetSettings(): Promise<void> {
  const { wasCancelled } = await openPrompt({ header: 'Otázka', body: `${SETTINGS}?`, focusCancel: true });
  if (wasCancelled) return;
  await openSettings().truncate();
  tell('indexedDb:settings sú prázdne.');
}

const opposite = (isOn: boolean) => (isOn ? 'OFF' : 'ON');

/** Shows the support what the page holds, and lets it switch on what helps to find a fault. */
export async function showStoreState(): Promise<void> {
  if (dialogActive()) return;
  flushEditors();
  const [fields, texts] = [overview(), dumps()];
  logOutside({ storeDump: texts.storeDump });
  logOutside(fields);
  const button = (title: string, run: () => unknown) => ({
    code: title,
    title,
    focus: true,
    execute: async (dialog: unknown) => {
      await run();
      (dialog as DialogController).cancel();
    },
  });
  const actions = [
    button(SETTINGS, forgetSettings),
    button(`switch DEBUG UI ${opposite(debugOpts.search)}`, () => {
      debugOpts.search = !debugOpts.search;
      debugOpts.chips = !debugOpts.chips;
      tell(`DEBUG UI: ${debugOpts.search}`);
    }),
    button(`switch SAFENET UI ${opposite(debugOpts.safeNet)}`, () => {
      debugOpts.safeNet = !debugOpts.safeNet;
      tell(`SAFENET UI: ${debugOpts.safeNet}`);
    }),
    button('cancel', () => {}),
  ];
  const tabs = [
    { title: 'inspection', content: <Inspection fields={fields} texts={texts} /> },
    { title: 'acl', content: <Html text={aclTestTable()} /> },
  ];
  await openDialog(InspectorDialog, { className: 'debug', hasCancel: false, actions, tabs });
}
