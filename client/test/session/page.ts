import 'zavuvavez/markup-worker';
import Primus from 'primus';
import { takeEvery } from 'typed-redux-saga';
import { onTestFinished, vi } from 'vitest';
import type { RunningServer } from '../../../server/test/server-process.ts';
import workflows from '../../configs/saga.ts';
import { serverInfo } from '../../configs/serverInfo.ts';
import { createPageStore } from '../../libs/page-store.ts';
import { keyOf } from '../../libs/record-ids.ts';
import { redCuUpdate, sagaCuLoad } from '../../reducers/current-user.ts';
import { redPatientPartialUpdate, redUpsertPatient } from '../../reducers/patient.ts';
import { redStoreChangeSave } from '../../reducers/store-changes.ts';
import { stackRepo } from '../../sagas/apis/stack.ts';
import rootSaga from '../../sagas/index.ts';
import { setupConnection } from '../../sagas/realtime-sagas.ts';
import { openDialogs } from '../../services/dialogs.ts';
import { apiS } from '../../services/endpoints.ts';
import { storeLogin } from '../../services/stored-login.ts';
import { fetchUserData } from '../../services/user-data.ts';

const storage = () => {
  const items = new Map([['helloTour', 'seen']]);
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  };
};

/** What the workflows need of a browser. The push client is the package's: the server's is made of it, for browsers only. */
function standInForBrowser(url: string) {
  vi.stubGlobal('localStorage', storage());
  vi.stubGlobal('location', { href: `${url}ui/`, hash: '', assign: vi.fn() });
  vi.stubGlobal('history', { back: vi.fn(), state: { depth: 1 } });
  vi.stubGlobal('getSelection', () => null);
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('removeEventListener', () => {});
  const append = (script: { onload(): void }) => {
    vi.stubGlobal('Primus', Primus.createSocket({ transformer: 'websockets', pathname: '/primus' }));
    script.onload();
  };
  vi.stubGlobal('document', { activeElement: null, createElement: () => ({ remove: () => {} }), head: { append } });
}

/** The page of a logged-in doctor inside the desktop program, with all its workflows at a real server, and without views. */
export async function openPage(server: RunningServer, userName = 'doktor') {
  const url = `${server.url}/`;
  standInForBrowser(url);
  const toHost = vi.fn<(channel: string, payload?: unknown) => unknown>((channel) => channel === 'ui-quit');
  const on = (channel: string, listener: (answer: unknown) => void) => {
    if (channel === 'ui-read-logs:re') queueMicrotask(() => listener({ ui: 'záznam' }));
    return () => {};
  };
  vi.stubGlobal('host', { sendSync: toHost, send: toHost, on });
  serverInfo.endpointUrl = url;
  serverInfo.username = userName;
  storeLogin(await server.login(userName));
  Object.assign(workflows, { pageSettles: 0 }); // nothing is drawn that would take its time
  // The waiting room belongs to a worker of the browser.
  vi.spyOn(stackRepo, 'add').mockResolvedValue(true);
  const { store, run } = createPageStore();
  const currentUser = await fetchUserData();
  store.dispatch(redCuUpdate({ currentUser }));
  /** Types of all actions since the start. */
  const actions: string[] = [];
  const { dispatch } = store;
  const task = run(function* root() {
    yield* takeEvery('*', ({ type }) => void actions.push(type));
    yield* rootSaga();
  });
  onTestFinished(async () => {
    task.cancel();
    // Otherwise it looks for its server again, when the browser that was stood in for is gone.
    (await setupConnection()).end();
  });
  dispatch(sagaCuLoad({ user: currentUser }));
  await vi.waitFor(() => {
    if (!store.getState().app.primus) throw new Error('not connected');
  });

  return {
    store,
    run,
    state: store.getState,
    actions,
    /** What the host was told on a channel. */
    told: (channel: string) => toHost.mock.calls.filter(([name]) => name === channel).map(([, payload]) => payload),
    dialog: () =>
      vi.waitFor(() => {
        const open = openDialogs().at(-1);
        if (!open) throw new Error('no dialog');
        const { model, dialog } = open as never as {
          readonly model: { readonly body: string; readonly callbackOk?: () => void };
          readonly dialog: { ok(): void; cancel(): void };
        };
        return { model, ...dialog };
      }),
    /** Changes a patient who is on the server, but not open here. */
    async changePatient(code: string, telephone: string) {
      const data = await apiS.ask('POST patients', { code, lastName: 'Malá' });
      const patientId = keyOf(data.id);
      dispatch(redUpsertPatient({ id: patientId, data }));
      dispatch(redPatientPartialUpdate({ patientId, data: { telephone } }));
      dispatch(redStoreChangeSave({ id: `patient_${patientId}` }));
      return patientId;
    },
  };
}
