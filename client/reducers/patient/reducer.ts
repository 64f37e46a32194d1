import equal from 'fast-deep-equal';
import { getTempSessionId, prepareNewHr } from 'shared/cleverData';
import { hrModes, hrStates, hrSuffix, hrTypesDontCheckAge, testHrState } from 'shared/cs/entries';
import { isDone, isOngoing } from 'shared/dates';
import { mergeDeep } from 'shared/merge-deep';
import type { PatientInfo } from 'shared/records';
import { prefDefaults } from 'shared/settings-defaults';
import { keyOf, type StoreKey } from '#libs/record-ids';
import { buildRefKey, reduxChangeKeyToRef } from '#libs/ref-helpers';
import type { StoreState } from '#reducers/index';
import * as actions from '#reducers/patient/actions';
import { isHeldByOthers } from '#reducers/patient/holds';
import {
  initialPatientState,
  type LogRecord,
  type PatientState,
  type ReportingMode,
  type ReportingRecord,
  type SessionRecord,
} from '#reducers/patient/state';
import { plainReducer } from '#reducers/slice';
import {
  aCollection,
  type Collection,
  type CollectionItem,
  change,
  emptyCollection,
  type SortOrder,
  withoutMember,
} from '#reducers/slice-reducers-helpers';
import { veskAcl } from '#services/ability';

// Every function here answers a new state, or the given one when nothing changed. `root` is the state before the action.

/** Changes one collection of a patient, which begins empty. */
function edit<T extends CollectionItem>(
  state: PatientState,
  name: actions.CollectionName,
  patientId: string,
  reduce: (node: Collection<T>) => Collection<T>,
): PatientState {
  const node = (state[name][patientId] ?? emptyCollection) as unknown as Collection<T>;
  const next = reduce(node);
  return next === node ? state : { ...state, [name]: { ...state[name], [patientId]: next } };
}

/** Accounting copies stay in the order in which they came; the others stand by time. */
function rebuild(state: PatientState, name: actions.CollectionName, patientId: string, root: StoreState): PatientState {
  const visibility = { currentUser: root.currentUser, filter: state.sessionsFilter };
  const sortField = name === 'reportings' ? undefined : 'time';
  return edit<CollectionItem & { readonly time?: string }>(state, name, patientId, (node) =>
    aCollection.rebuildOrderAndFilter(node, visibility, sortField),
  );
}

const storedSortOrder = (): SortOrder => (globalThis.localStorage?.getItem('historyOrder') === 'asc' ? 'asc' : prefDefaults.historyOrder);

// --- The current entry ----------------------------------------------------------------------------------------------

const isOpen = ({ state }: SessionRecord) => testHrState(state, hrStates.open);

/** The keys by time, whichever way the user sorts the history. */
export const newestFirst = ({ list, sortOrder }: Collection<SessionRecord>) => (sortOrder === 'asc' ? list.toReversed() : list);

/** The entry that the user goes on with when the patient is opened: his own newest that is open, of this day or night, and that nobody else has. */
function findDefaultOpenSession(state: PatientState, patientId: string, root: StoreState): string | null {
  const { userName } = root.currentUser;
  const node: Collection<SessionRecord> = state.sessions[patientId] ?? emptyCollection;
  const found = newestFirst(node).find((key) => {
    const entry = node.items[key];
    if (!entry || !isOpen(entry) || entry.u !== userName || entry.type.endsWith(hrSuffix.deleted)) return false;
    // What he has begun at another practice came with the patient, and is finished there.
    if (entry.ownerId && !veskAcl('edit', entry, root.currentUser)) return false;
    if (!isDone(entry.time) || !(isOngoing(entry.time) || hrTypesDontCheckAge.includes(entry.type))) return false;
    return !isHeldByOthers(root.app.mdSagaState, key, userName);
  });
  return found ?? null;
}

export const isAReportingMode = (mode: string | null | undefined): mode is ReportingMode =>
  mode === hrModes.rProper || mode === hrModes.rAmend || mode === hrModes.rAdditive;

/** Store key of the accounting copy of an entry for a page mode. Of several the last one counts, as when it is reported. */
export function findReportingKey(
  state: PatientState,
  patientId: string | null,
  sessionId: string | null,
  mode: string | null,
): string | null {
  if (!patientId || !sessionId || !isAReportingMode(mode)) return null;
  const { items, list } = state.reportings[patientId] ?? emptyCollection;
  const entryId = state.sessions[patientId]?.items[sessionId]?.id ?? sessionId;
  const isWanted = ({ originHrId, mode: itsMode }: ReportingRecord) => originHrId === entryId && itsMode === mode;
  return list.findLast((key) => isWanted(items[key] as unknown as ReportingRecord)) ?? null;
}

function switchSession(state: PatientState, sessionId: string | null, root: StoreState): PatientState {
  const { currentPatient, currentPatientMode } = state;
  const renderer = String(root.currentUser.prefs?.dekurzRendererCurrent || 'F1');
  const rendered =
    sessionId && currentPatient && state.sessions[currentPatient]
      ? edit(state, 'sessions', currentPatient, (node) =>
          node.itemRenderers[sessionId] ? node : aCollection.setRenderer(node, sessionId, renderer),
        )
      : state;
  return change(rendered, {
    currentPatientSession: sessionId,
    currentPatientSessionReporting: findReportingKey(state, currentPatient, sessionId, currentPatientMode),
  });
}

function switchPatient(state: PatientState, patientId: string | null, root: StoreState): PatientState {
  const sessionId = patientId ? findDefaultOpenSession(state, patientId, root) : null;
  return switchSession(change(state, { currentPatient: patientId }), sessionId, root);
}

/** A new, open entry of now, expanded in the history; it gets its own id with its first save. */
function addNewSession(state: PatientState, patientId: string, title: string | undefined, root: StoreState): [PatientState, string] {
  const { currentUser } = root;
  const tempId = getTempSessionId();
  const identity = currentUser.identities?.[currentUser.ci ?? ''];
  const entry = prepareNewHr(currentUser, identity, patientId, state.patients[patientId], title ?? '', currentUser.userName, tempId);
  const added = edit<SessionRecord>(state, 'sessions', patientId, (node) =>
    aCollection.toggleExpanded(aCollection.insertItem<SessionRecord>(node, tempId, entry), tempId, true),
  );
  return [rebuild(added, 'sessions', patientId, root), tempId];
}

/**
 * Makes sure that the user may work on the current entry: else his own open one of today takes its place, or with
 * `prepareNewSession` a new one.
 */
function chooseSession(state: PatientState, organized: actions.OrganizePatient, root: StoreState): PatientState {
  const { patientId, prepareNewSession, forcePrepareNewSession, defaultSessionTitle } = organized;
  const { userName } = root.currentUser;
  const key = state.currentPatientSession;
  const current = key ? state.sessions[patientId]?.items[key] : undefined;
  const mayGoOn =
    key &&
    current &&
    (isOpen(current) || veskAcl('edit', current, root.currentUser)) &&
    !isHeldByOthers(root.app.mdSagaState, key, userName);
  const chosen = mayGoOn ? key : findDefaultOpenSession(state, patientId, root);
  const needsNew = !chosen || forcePrepareNewSession || (current && current.u !== userName);
  if (prepareNewSession && needsNew && state.patients[patientId]?.id) {
    const [added, tempId] = addNewSession(state, patientId, defaultSessionTitle, root);
    return switchSession(added, tempId, root);
  }
  return chosen ? switchSession(state, chosen, root) : state;
}

/** Brings a patient's lists up to date, and for the open patient the current entry. */
function organize(state: PatientState, organized: actions.OrganizePatient, root: StoreState): PatientState {
  const { patientId } = organized;
  if (!patientId) return state;
  let next = rebuild(state, 'sessions', patientId, root);
  if (patientId === next.currentPatient) next = chooseSession(next, organized, root);
  next = rebuild(next, 'reportings', patientId, root);
  return rebuild(next, 'logs', patientId, root);
}

// --- Changes of records ---------------------------------------------------------------------------------------------

/** Lays members over a record; those that are undefined go. An equal `data` keeps its object, so that nobody sees a change. */
function merge<T extends object>(record: T, members: Partial<T>): T {
  let next = record;
  for (const name of Object.keys(members) as (keyof T)[]) {
    const value = members[name];
    if (value === undefined) next = withoutMember(next, name);
    else if (name !== 'data' || !equal(next[name], value)) next = change(next, { [name]: value } as unknown as Partial<T>);
  }
  return next;
}

type Upsert = Pick<actions.UpdateSession, 'patientId' | 'refreshStoreKey'> & { readonly key: StoreKey };

/**
 * Changes or creates one record of a collection. Answers its key as well: it moves to the id that the data bring. The answer to
 * a save names no patient: when its record has been deleted meanwhile, it doesn't come back.
 */
function upsertItem<T extends SessionRecord | ReportingRecord>(
  state: PatientState,
  name: 'sessions' | 'reportings',
  { patientId, key, refreshStoreKey }: Upsert,
  data: Partial<T>,
  root: StoreState,
): [PatientState, StoreKey] {
  if (!state[name][patientId]?.items[key] && !data.patientId) return [state, key];
  const newKey = refreshStoreKey && data.id ? keyOf(data.id) : key;
  const changed = edit<T>(state, name, patientId, (node) =>
    aCollection.changeStoreKey(aCollection.insertItem(node, key, merge(node.items[key] ?? ({} as T), data)), key, newKey),
  );
  return [rebuild(changed, name, patientId, root), newKey];
}

/** The mark of a record that its live model must not load; it is absent when it doesn't hold. */
const ignoreMark = (ignore: boolean | undefined) => ({ '@ignore': ignore || undefined }) as { '@ignore'?: boolean };

function updateSession(state: PatientState, update: actions.UpdateSession, root: StoreState): PatientState {
  const { patientId, sessionId, data, update: overlay, ignore, refreshCurrent } = update;
  const old = state.sessions[patientId]?.items[sessionId];
  if (!data && !overlay && !old) return state;
  const members: Partial<SessionRecord> = data || overlay ? { ...data, ...overlay, ...ignoreMark(ignore) } : (old ?? {});
  const [next, storeKey] = upsertItem<SessionRecord>(state, 'sessions', { ...update, key: sessionId }, members, root);
  const changed = next.sessions[patientId]?.items[storeKey];
  if (!changed) return state;
  return change(next, {
    ...(refreshCurrent && { currentPatientSession: storeKey }),
    ...(changed !== old && { sessionChanges: { old: { storeKey: sessionId, data: old }, new: { storeKey, data: changed } } }),
  });
}

function updateReporting(state: PatientState, update: actions.UpdateReporting, root: StoreState): PatientState {
  const { patientId, sessionId, data, ignore, refreshCurrent } = update;
  if (!data) return state;
  const members = { ...data, ...ignoreMark(ignore) };
  const [next, storeKey] = upsertItem<ReportingRecord>(state, 'reportings', { ...update, key: sessionId }, members, root);
  return refreshCurrent && next.reportings[patientId]?.items[storeKey] ? change(next, { currentPatientSessionReporting: storeKey }) : next;
}

const byPatient = ['patients', 'sessions', 'reportings', 'logs', 'summaries'] as const;

/** A patient whom the server has just got takes his entries and all the rest along to his new id. */
function movePatient(state: PatientState, from: string, to: string): PatientState {
  const moved = byPatient.flatMap((name) => {
    const { [from]: own, ...others } = state[name] as Readonly<Record<string, unknown>>;
    return own === undefined ? [] : [[name, { ...others, [to]: own }]];
  });
  const { currBilance, currentPatient } = state;
  return {
    ...state,
    ...Object.fromEntries(moved),
    currentPatient: currentPatient === from ? to : currentPatient,
    currBilance: currBilance.patientId === from ? { ...currBilance, patientId: to } : currBilance,
  };
}

function updatePatient(state: PatientState, update: actions.UpdatePatient): PatientState {
  const { patientId, data, refreshStoreKey } = update;
  const stored = state.patients[patientId];
  if (!stored) return state;
  const key = refreshStoreKey && data.id ? keyOf(data.id) : patientId;
  const isMoved = key !== patientId;
  const record = merge(stored, { ...data, ...(isMoved && { '@tempId': patientId }) });
  const changed = change(state, { patients: change(state.patients, { [patientId]: record }) });
  return isMoved ? movePatient(changed, patientId, key) : changed;
}

/** The documents of a type that have edits which the server lacks, by the ids under which they were noted. */
function pendingIds({ reduxStoreChanges }: StoreState, type: 'session' | 'reporting'): ReadonlySet<string | undefined> {
  const refs = Object.keys(reduxStoreChanges).map(reduxChangeKeyToRef);
  return new Set(refs.filter((ref) => ref.type === type).map(({ secId }) => secId));
}

/** Whether a patient has edits that the server lacks. They may have been noted under the id that he had first. */
export const isPatientEdited = ({ patient, reduxStoreChanges }: StoreState, id: string): boolean =>
  [id, patient.patients[id]?.['@tempId']].some((each) => each && Object.hasOwn(reduxStoreChanges, buildRefKey('patient', each)));

/**
 * The records as the server has them, in place of those loaded before. One with unsaved edits stays as it is, with its old
 * version stamp: so the next save asks the user instead of overwriting anybody's words.
 */
function reloaded<T extends SessionRecord | ReportingRecord>(
  old: Collection<T> | undefined,
  records: readonly T[],
  pending: ReadonlySet<string | undefined>,
): Collection<T> {
  const collection = aCollection.of(records, 'id', storedSortOrder());
  const isPending = (key: string, record: T) => pending.has(key) || ('@tempId' in record && pending.has(record['@tempId']));
  const kept = Object.entries(old?.items ?? {}).filter(([key, record]) => isPending(key, record));
  return kept.length > 0 ? { ...collection, items: { ...collection.items, ...Object.fromEntries(kept) } } : collection;
}

function upsertPatient(state: PatientState, { id, data, sessions = [], reportings, changeMode }: actions.UpsertPatient, root: StoreState) {
  const info = data['@my'];
  const edited = isPatientEdited(root, id) ? state.patients[id] : undefined;
  const stored: PatientState = {
    ...state,
    patients: { ...state.patients, [id]: edited ?? data },
    ...(info && { summaries: { ...state.summaries, [id]: { ...state.summaries[id], '@my': info } } }),
    ...(sessions && {
      sessions: { ...state.sessions, [id]: reloaded(state.sessions[id], sessions, pendingIds(root, 'session')) },
      reportings: { ...state.reportings, [id]: reloaded(state.reportings[id], reportings || [], pendingIds(root, 'reporting')) },
    }),
  };
  const organized = organize(stored, { patientId: id }, root);
  return changeMode ? change(organized, { currentPatientMode: changeMode }) : organized;
}

// --- Live models ----------------------------------------------------------------------------------------------------

/** Takes over what the live models hold, which came with the action. */
function pushModelsToStore(state: PatientState, { live = {} }: { readonly live?: actions.LiveData } = {}, root: StoreState): PatientState {
  const { currentPatient: patientId, currentPatientSession: sessionId, currentPatientSessionReporting: reportingId } = state;
  if (!patientId) return state;
  const id: StoreKey = live.patient?.id ? keyOf(live.patient.id) : patientId;
  const update = { patientId: id, refreshStoreKey: true, refreshCurrent: true };
  let next = live.patient ? updatePatient(state, { patientId, data: live.patient, refreshStoreKey: true }) : state;
  if (sessionId && live.session) next = updateSession(next, { ...update, sessionId, data: live.session }, root);
  if (reportingId && live.reporting) next = updateReporting(next, { ...update, sessionId: reportingId, data: live.reporting }, root);
  return organize(next, { patientId: id }, root);
}

// --- History --------------------------------------------------------------------------------------------------------

const hasCommentOrPriority = ({ data = {} }: SessionRecord): boolean =>
  Object.entries(data).some(([code, sections]) => code !== '_' && sections.some(({ props }) => props.comment || props.priority));

function autoExpanded(node: Collection<SessionRecord>, choice: actions.ToggleExpanded['autoChoice'], root: StoreState): readonly string[] {
  if (choice === 'withCommentOrPriority') return node.list.filter((key) => hasCommentOrPriority(node.items[key] as SessionRecord));
  const { historyPreopenLatest = prefDefaults.historyPreopenLatest } = root.currentUser.prefs ?? {};
  return historyPreopenLatest === null ? node.list : node.list.slice(0, Number(historyPreopenLatest));
}

function toggleExpanded(state: PatientState, toggled: actions.ToggleExpanded, root: StoreState): PatientState {
  const { patientId, key = 'sessions', sessionId, forceState, autoChoice } = toggled;
  if (autoChoice && !state[key][patientId]) return state;
  return edit<SessionRecord>(state, key, patientId, (node) =>
    autoChoice ? { ...node, expandedItems: autoExpanded(node, autoChoice, root) } : aCollection.toggleExpanded(node, sessionId, forceState),
  );
}

const organizeCurrent = (state: PatientState, root: StoreState) =>
  state.currentPatient ? organize(state, { patientId: state.currentPatient }, root) : state;

function removeItem(
  state: PatientState,
  name: 'sessions' | 'reportings',
  { patientId, sessionId }: { patientId: string; sessionId: string },
) {
  if (!state[name][patientId]?.items[sessionId]) return state;
  const without = (keys: readonly string[]) => keys.filter((key) => key !== sessionId);
  return edit(state, name, patientId, (node) => ({
    ...node,
    items: withoutMember(node.items, sessionId),
    list: without(node.list),
    storeKeys: without(node.storeKeys),
  }));
}

/** What the server knows of the open patient; about anybody else it is too late. */
function setCurrentInfo(state: PatientState, patientCode: string, info: PatientInfo): PatientState {
  const id = state.currentPatient;
  if (!id || state.patients[id]?.code !== patientCode) return state;
  return change(state, { summaries: change(state.summaries, { [id]: change(state.summaries[id] ?? {}, { '@my': info }) }) });
}

export const patient = plainReducer(initialPatientState, (on) => {
  on(actions.redSwitchCurrentPatient, (state, { patientId }, root) => switchPatient(state, patientId ?? null, root));
  on(actions.redSwitchCurrentSession, (state, { sessionId }, root) => switchSession(state, sessionId || null, root));
  on(actions.redSwitchCurrentReporting, (state, { sessionReportingId = null }) =>
    change(state, { currentPatientSessionReporting: sessionReportingId }),
  );
  on(actions.redChangeCurrentPatientMode, (state, currentPatientMode) => change(state, { currentPatientMode }));
  on(actions.redSetCurrentHistoryMode, (state, currentHistoryMode) => change(state, { currentHistoryMode }));

  on(actions.redUpsertPatient, upsertPatient);
  on(actions.redPatientOrganize, organize);
  on(actions.redPatientPartialUpdate, updatePatient);
  on(actions.redSessionPartialUpdate, updateSession);
  on(actions.redSessionReportingPartialUpdate, updateReporting);
  on(actions.redPushModelsToStore, pushModelsToStore);
  on(actions.redPrepareNewHr, (state, payload, root) => {
    const { defaultSessionTitle, switch: switches } = payload ?? {};
    const id = state.currentPatient;
    if (!id || !state.patients[id]?.id) return state;
    const [added, tempId] = addNewSession(state, id, defaultSessionTitle, root);
    return switches ? switchSession(added, tempId, root) : added;
  });
  on(actions.sessionKill, (state, which) => removeItem(state, 'sessions', which));
  on(actions.sessionReportingKill, (state, which) => removeItem(state, 'reportings', which));
  on(actions.redCleanPatientData, (state, id) => ({
    ...state,
    patients: withoutMember(state.patients, id),
    sessions: withoutMember(state.sessions, id),
    summaries: withoutMember(state.summaries, id),
    currBilance: state.currBilance.patientId === id ? initialPatientState.currBilance : state.currBilance,
  }));

  on(actions.redToggleSessionExpanded, toggleExpanded);
  on(actions.redSetSessionSortOrder, (state, { patientId, key = 'sessions', sortOrder }, root) =>
    patientId
      ? organize(
          edit(state, key, patientId, (node) => aCollection.setSortOrder(node, sortOrder)),
          { patientId },
          root,
        )
      : state,
  );
  on(actions.redSetSessionFilter, (state, filter, root) => {
    const { config = state.sessionsFilter.config, apply = state.sessionsFilter.apply } = filter ?? { config: false };
    return organizeCurrent(
      change(state, { sessionsFilter: change(state.sessionsFilter, { config, apply: Boolean(config) && apply }) }),
      root,
    );
  });
  on(actions.redSetFilterSessions, (state, filtered, root) =>
    state.currentPatient
      ? organizeCurrent(
          edit(state, 'sessions', state.currentPatient, (node) => ({ ...node, ...filtered })),
          root,
        )
      : state,
  );
  on(actions.redSetSessionRenderer, (state, { patientId, storeKey, renderer = 'F0' }) =>
    patientId && storeKey ? edit(state, 'sessions', patientId, (node) => aCollection.setRenderer(node, storeKey, renderer)) : state,
  );
  on(actions.redSetPatientLog, (state, { patientId, logs = [] }, root) =>
    patientId
      ? rebuild(
          edit<LogRecord>(state, 'logs', patientId, () => aCollection.of(logs, 'id', storedSortOrder())),
          'logs',
          patientId,
          root,
        )
      : state,
  );

  // A balance that was computed for a patient who has been left meanwhile is of no use.
  on(actions.redSetPatientBilance, (state, { id, data }) =>
    id === state.currentPatient ? change(state, { currBilance: { patientId: id, items: data } }) : state,
  );
  on(actions.redSetPatientSummary, (state, { id, data }) =>
    state.patients[id] ? change(state, { summaries: change(state.summaries, { [id]: data }) }) : state,
  );
  on(actions.redSetPatientSummaryStatus, (state, status) => ({ ...state, 'summary-status': { ...state['summary-status'], ...status } }));
  on(actions.redSetPatientInfo, (state, { patientCode, data }) => setCurrentInfo(state, patientCode, data));
  on(actions.redUpdateCurrentPatientInfo, (state, { patientCode, data }) => {
    const known = state.summaries[state.currentPatient ?? '']?.['@my'];
    return data ? setCurrentInfo(state, patientCode, mergeDeep({}, known, data)) : state;
  });
  on(actions.clearSessionChanges, (state) => withoutMember(state, 'sessionChanges'));
  on(actions.redSetOncePerPatient, (state, flags) => {
    const set = Object.entries({ ...state.oncePerPatient, ...flags }).filter(([, value]) => value !== null);
    return { ...state, oncePerPatient: Object.fromEntries(set) };
  });
});
