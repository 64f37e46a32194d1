import { call, delay, put, select } from 'typed-redux-saga';
import { parseMarkup } from 'zavuvavez/markup';
import { deleteFiles, downloadFile, listFiles } from '#libs/files';
import { documentsAreLocal, qvDocumentsRefresh } from '#libs/plugin-data';
import { redAddUiMessage } from '#reducers/messages';
import { selCurrentPatient } from '#reducers/patient';
import { selReduxStoreChanges } from '#reducers/store-changes';
import {
  selToolboxFiles,
  toolboxCleanEditorFiles,
  toolboxDeleteFiles,
  toolboxDownloadRemoteFile,
  toolboxListRemoteFiles,
  toolboxOpenFileViewer,
  toolboxRefreshFiles,
  toolboxSetFiles,
  toolboxShow,
} from '#reducers/toolbox';
import { reported } from '#sagas/apis/api-helpers';
import { takeEach } from '#sagas/saga-helpers';
import { openDialog } from '#services/dialogs';

/** How deep the folders of a patient's sections lie. */
const DEPTH = 3;
const PAUSE = 1000;
const PATIENCE = 5000;

function* hasChanges(): Generator<unknown, boolean> {
  return Object.keys(yield* select(selReduxStoreChanges)).length > 0;
}

/** Out of a listed folder. What an entry still refers to stays, there and in the panel. */
function* workDelete({ payload }: ReturnType<typeof toolboxDeleteFiles>): Generator<unknown, void> {
  // An entry that isn't saved yet may name it, too: the server knows only of those that are.
  for (let waited = 0; waited < PATIENCE && (yield* hasChanges()); waited += PAUSE) yield* delay(PAUSE);
  if (yield* hasChanges()) {
    const text = 'Súbor zatiaľ nebol zmazaný: najprv sa musia uložiť zmeny v dekurzoch.';
    yield* put(redAddUiMessage({ id: 'delete-file', text, severity: 5, autoremove: 10_000 }));
    return;
  }
  const gone = yield* call(deleteFiles, payload);
  const set = yield* select(selToolboxFiles);
  if (set) yield* put(toolboxSetFiles({ ...set, files: (set.files ?? []).filter(({ path }) => !gone.includes(path)) }));
}

/** Whatever the markup refers to, it stands in an attribute of its own. */
function namedIn(html: string): ReadonlySet<string> {
  return new Set([...parseMarkup(html).querySelectorAll('*')].flatMap(({ attributes }) => [...attributes].map(({ value }) => value)));
}

/** The files go only after the entry was saved without them: till then the server's copy is all that there is of it. */
function* workClean({ payload }: ReturnType<typeof toolboxCleanEditorFiles>): Generator<unknown, void> {
  const named = namedIn(payload.editorValue);
  const unused = payload.deletedFiles.filter((path) => !named.has(path));
  if (unused.length === 0) return;
  do yield* delay(PAUSE);
  while (yield* hasChanges());
  yield* call(deleteFiles, unused);
}

function* workList({ payload: { path } }: ReturnType<typeof toolboxListRemoteFiles>): Generator<unknown, void> {
  if (!path) return;
  const files = yield* call(() => reported('listFiles', () => listFiles(path, DEPTH)));
  const patient = yield* select(selCurrentPatient);
  if (files && patient?.code === path) yield* put(toolboxShow({ files: { config: { count: files.length }, files } }));
}

function* workRefresh(): Generator<unknown, void> {
  const patient = yield* select(selCurrentPatient);
  if (!documentsAreLocal()) yield* call(() => qvDocumentsRefresh(patient?.code ?? false));
}

export default function* watchToolboxSagas(): Generator<unknown, void> {
  yield* takeEach(toolboxDeleteFiles, workDelete);
  yield* takeEach(toolboxCleanEditorFiles, workClean);
  yield* takeEach(toolboxListRemoteFiles, workList);
  yield* takeEach(toolboxRefreshFiles, workRefresh);
  yield* takeEach(toolboxOpenFileViewer, function* workBrowse({ payload: { path } }) {
    if (!path) return; // all patients' files together are nobody's to see
    const { FileBrowser } = yield* call(() => import('#resources/navigation/components/file-browser.tsx'));
    yield* call(() => openDialog(FileBrowser, path));
  });
  yield* takeEach(toolboxDownloadRemoteFile, function* workDownload({ payload: { file, forceDownload } }) {
    yield* call(downloadFile, file, Boolean(forceDownload));
  });
}
