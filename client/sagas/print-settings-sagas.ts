import { call, put, select } from 'typed-redux-saga';
import { sagaExportPrintConfigs, sagaImportPrintConfigs } from '#reducers/app';
import { selCurrentUserName } from '#reducers/current-user';
import { mdExportPrinterSettings } from '#sagas/apis/md-admin';
import type { SettingsDocument } from '#sagas/apis/prints/stored-settings';
import { runSafely, takeEach, takeLeading } from '#sagas/saga-helpers';

const storedSettings = () => import('#sagas/apis/prints/stored-settings');

/** What was set for prints goes with the user: the server keeps a copy. Without it the settings wait here for the next login. */
function* workExport({ payload: { printId } }: ReturnType<typeof sagaExportPrintConfigs>): Generator<unknown, void> {
  const { exportPrintProfiles, noteSent } = yield* call(storedSettings);
  const { prints, presets } = yield* call(exportPrintProfiles, yield* select(selCurrentUserName), printId);
  if (prints.length + presets.length === 0) return;
  const forServer = ({ _rev, unsent, ...document }: SettingsDocument) => document;
  const settings = { printId, prints: prints.map(forServer), presets: presets.map(forServer) };
  try {
    yield* call(mdExportPrinterSettings, { printId, settings });
  } catch (error) {
    console.error(`the settings of "${printId}" are not on the server yet`, error);
    return;
  }
  yield* call(noteSent, [...prints, ...presets]);
}

function* workImport({ payload: { user } }: ReturnType<typeof sagaImportPrintConfigs>): Generator<unknown, void> {
  const { importSettings, moveOlderCollection } = yield* call(storedSettings);
  yield* call(moveOlderCollection);
  if (!user._printSettings) return;
  const unsent = yield* call(importSettings, user._printSettings, user.userName);
  for (const printId of unsent) yield* put(sagaExportPrintConfigs({ printId }));
}

export default function* watchPrintSettings(): Generator<unknown, void> {
  yield* takeEach(sagaExportPrintConfigs, workExport);
  yield* takeLeading(sagaImportPrintConfigs, (action) => runSafely(action.type, () => workImport(action)));
}
