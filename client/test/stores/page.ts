/// <reference path="../../types/pouchdb-browser.d.ts" />
import PouchDB from 'pouchdb-browser';
import type { LoginAnswer } from 'shared/md';
import { serverInfo } from '../../configs/serverInfo.ts';
import { createPageStore } from '../../libs/page-store.ts';
import { deleteDocument, revisionsOf } from '../../libs/replica.ts';
import { cuIdentityChanged, redCuUpdate } from '../../reducers/current-user.ts';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
import { selStackPatients, selStackSynced } from '../../reducers/stack.ts';
import { hrsIndex } from '../../sagas/apis/hrs.ts';
import masksRepo from '../../sagas/apis/masks.ts';
import * as stack from '../../sagas/apis/stack.ts';
import { fixTemplatesDb, initTemplates } from '../../sagas/apis/template-replica.ts';
import { dedupTemplates, templatesRepo } from '../../sagas/apis/templates.ts';
import * as texts from '../../sagas/apis/texts.ts';
import { storeLogin } from '../../services/stored-login.ts';
import { fetchUserData } from '../../services/user-data.ts';

/** A window of the application without its views: what this computer keeps, and the server. Tests reach it as `page`. */

const { store } = createPageStore();
const state = () => store.getState();

/** Logs the page in; with further members of the user as if the server had named them. */
async function login(answer: LoginAnswer, username: string, members: object = {}): Promise<void> {
  serverInfo.username = username;
  serverInfo.endpointUrl = `${location.origin}/`;
  storeLogin(answer);
  store.dispatch(redCuUpdate({ currentUser: { ...(await fetchUserData()), ...members } }));
}

const page = {
  login,
  store,
  ...stack,
  dedupTemplates,
  fixTemplatesDb,
  templatesRepo,
  ...texts,
  masksRepo,
  hrsIndex,
  PouchDB,
  deleteDocument,
  revisionsOf,
  actions: { cuIdentityChanged, redCuUpdate, redSwitchCurrentPatient, redUpsertPatient },
  /** Opens the templates and waits until they can be searched. */
  openTemplates: (options: object = {}, callbacks: object = {}) =>
    new Promise<void>((onReady) => void initTemplates({ ...callbacks, onReady }, options)),
  isStackSynced: () => selStackSynced(state()),
  /** Those who wait and those who are done, as the list shows them. */
  waitingRoom: () => selStackPatients(state()).map(({ lastName, number, past, reason }) => ({ lastName, number, past, reason })),
  messages: () => Object.values(state().messages.items).map(({ text }) => text),
  findTitles: async (text: string, hints: object = {}) =>
    (await templatesRepo.search({ text, hints: hints as never })).items.map(({ displayName }) => displayName),
};
export type StoresPage = typeof page;
Object.assign(window, { page });
