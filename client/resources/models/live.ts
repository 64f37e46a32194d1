import equal from 'fast-deep-equal';
import { toSafeDate } from 'shared/cleverData';
import { hrStates, testHrState } from 'shared/cs/entries';
import type { DekurzJSON } from 'shared/entry-json';
import type { PatientRecord } from 'shared/records';
import { dekurzToJSON, JSONToDekurz } from 'zavuvavez/data';
import { getVeskSectionsForHrType } from 'zavuvavez/vesk-setup';
import config from '#configs/saga';
import { eventAggregator, type PageEvents } from '#libs/page-events';
import { buildRefKey, type Ref } from '#libs/ref-helpers';
import { dispatch, globalState } from '#libs/store';
import { armSession, type VmName } from '#libs/view-models';
import {
  type ReportingRecord,
  redPatientPartialUpdate,
  redSessionPartialUpdate,
  redSessionReportingPartialUpdate,
  type SessionRecord,
  selSession,
} from '#reducers/patient';
import type { Action } from '#reducers/slice';
import { redStoreChangeSave, sagaStoreForceProcessing } from '#reducers/store-changes';

/** What a live model holds: the same names as the stored record, null for what it lacks. */
type FieldsOf<R, F extends keyof R> = { readonly [field in F]: R[field] | null };

interface Stamped {
  readonly id?: string | null;
  readonly mt?: string | null;
}

/** Which record of the store a model holds. */
interface Binding {
  readonly patientId?: string | undefined;
  /** Store key of an entry or accounting copy. */
  readonly secId?: string | undefined;
}

/** One-shot marks that the next save of a record carries. */
export interface SaveMarks {
  /** The record may be saved although it is closed. */
  _grantSave?: boolean;
  /** Closes without questions. */
  _isSilent?: boolean;
  /** Runs what belongs to closing, and leaves the entry open. */
  _onlyRunPlugins?: boolean;
  /** "override": the user keeps his own version in a conflict. */
  _solveConflict?: string;
}
const saveMarks = ['_grantSave', '_isSilent', '_onlyRunPlugins', '_solveConflict'] as const satisfies readonly (keyof SaveMarks)[];

/**
 * The record that a form or an editor works on. Its fields are `values`, which every change replaces as a whole; `subscribe`
 * tells of it. What the user edits is recorded as a pending change, and reaches the store and the server with the next save.
 */
abstract class FormData<R extends Stamped, V extends Stamped> implements SaveMarks {
  declare _grantSave?: boolean;
  declare _isSilent?: boolean;
  declare _onlyRunPlugins?: boolean;
  declare _solveConflict?: string;

  values: V;
  /** Why the model is frozen; the last reason is the newest. */
  readonly _freezeStack: string[] = [];
  protected bound: Binding = {};
  /** Store record that was last offered and taken; undefined when the next one is to be looked at in any case. */
  #slice: R | null | undefined;
  /** What the store holds, as far as it was loaded from there or given there. */
  #stored: R | null = null;
  #syncing = true;
  /** Something was typed while the model was frozen. */
  #editedFrozen = false;
  readonly #empty: V;
  readonly #listeners = new Set<() => void>();

  constructor(fields: readonly (keyof V)[]) {
    this.#empty = Object.fromEntries(fields.map((field) => [field, null])) as unknown as V;
    this.values = this.#empty;
  }

  /** Type of the reference key under which changes of the record are filed. */
  abstract readonly refType: string;
  /** The store record in the form in which it is edited. */
  protected abstract stateToData(record: R): Partial<V>;
  /** The fields in the form in which they are stored. */
  abstract dataToState(): Partial<R>;
  /** Views that load their editor again after a freeze, each as often as it is named. */
  protected abstract readonly armedViews: readonly VmName[];

  get _storePatientId(): string | undefined {
    return this.bound.patientId;
  }

  /** Reference key of the record; undefined while the model holds none. */
  get refKey(): string | undefined {
    const { patientId, secId } = this.bound;
    return patientId && buildRefKey(this.refType, patientId, secId);
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Sets fields without recording an edit. */
  assign(values: Partial<V>): void {
    this.values = { ...this.values, ...values };
    for (const listener of [...this.#listeners]) listener();
  }

  /** The user changes a field. */
  edit<F extends keyof V & string>(field: F, value: V[F]): void {
    const ov = this.values[field];
    if (Object.is(ov, value)) return;
    this.assign({ [field]: value } as unknown as Partial<V>);
    if (field === 'mt') return;
    if (this.#syncing) this.recordEdit({ fieldName: field, nv: value, ov });
    else this.#editedFrozen = true;
  }

  protected recordEdit(edit: PageEvents['PATIENT_DATA_CHANGED']): void {
    this.signalPushModelToMD(false, edit);
  }

  /** Notes that the record has changes which the server lacks. */
  signalPushModelToMD(immediately = false, dbgRef?: unknown): void {
    const id = this.refKey;
    if (!id || !(this.#syncing || immediately)) return;
    dispatch(redStoreChangeSave({ id, dbgRef }));
    if (immediately) dispatch(sagaStoreForceProcessing());
  }

  /**
   * Takes a record of the store over and answers whether it did. What the model itself wrote there is no news: a field is
   * replaced only when another record comes, or when somebody else changed it. So nothing typed since is lost.
   */
  protected pull(offered: R | null | undefined, asked: Binding): boolean {
    const record = offered ?? null;
    const binding = record ? asked : {};
    // A record made here moves to the id that the server gave it, and is the same one still.
    const isSame = equal(binding, this.bound) || Boolean(record?.id && record.id === this.values.id);
    if (isSame && record === this.#slice) return false;
    if (isSame && this.#slice && (record as { '@ignore'?: boolean } | null)?.['@ignore']) return false;
    const kept = isSame ? undefined : this.leave();
    const known = this.#stored;
    this.bound = binding;
    this.#slice = record;
    this.#stored = record;
    const fresh = record ? { ...this.#empty, ...this.pick(this.stateToData(record)) } : this.#empty;
    const isNews = (field: keyof V) => !known || !record || !equal(known[this.sourceOf(field)], record[this.sourceOf(field)]);
    const own = (Object.keys(fresh) as (keyof V)[]).filter((field) => !isNews(field));
    this.assign({ ...fresh, ...Object.fromEntries(own.map((field) => [field, this.values[field]])) });
    if (kept) dispatch(kept);
    return true;
  }

  /**
   * Turns away from the record. Answers the action that keeps in the store what waits to be saved of it; it is for the end, when
   * the model is ready for whatever the store's listeners do.
   */
  protected leave(): Action | undefined {
    const key = this.refKey;
    const { patientId, secId } = this.bound;
    const isPending = key && Object.hasOwn(globalState().reduxStoreChanges, key);
    const kept = isPending && patientId ? this.toStore(this.dataToState(), patientId, secId) : undefined;
    this.bound = {};
    this.#slice = undefined;
    this.#stored = null;
    this.#editedFrozen = false;
    this.takeMarks();
    return kept;
  }

  /** The action that writes members into the stored record. */
  protected abstract toStore(data: Partial<R>, patientId: string, secId: string | undefined): Action;

  /** The marks go with one save; `restoreMarks` gives them back when it failed. */
  takeMarks(): SaveMarks {
    const marks: SaveMarks = {};
    for (const mark of saveMarks) {
      if (this[mark] !== undefined) Object.assign(marks, { [mark]: this[mark] });
      delete this[mark];
    }
    return marks;
  }

  restoreMarks(marks: SaveMarks): void {
    Object.assign(this, { ...marks, ...this.takeMarks() });
  }

  private pick(data: Partial<V>): Partial<V> {
    const own = Object.entries(data).filter(([field, value]) => field in this.#empty && value !== undefined);
    return Object.fromEntries(own) as Partial<V>;
  }

  /** The stored member that a field is made of. */
  protected sourceOf(field: keyof V): keyof R {
    return field as unknown as keyof R;
  }

  /** Tells the model that these members of the stored record come from it. */
  noteStored(members: Partial<R>): void {
    if (this.#stored) this.#stored = { ...this.#stored, ...members };
  }

  /** The stored record with the model's fields laid over it. */
  mergeToStore(record: R): R {
    return { ...record, ...this.dataToState() };
  }

  toJson(): Partial<R> {
    return this.dataToState();
  }

  isFrozen(): boolean {
    return !this.#syncing;
  }

  /** Until `unfreeze` edits are not recorded, and views don't load the model from the store. */
  freeze(reason: string): void {
    this._freezeStack.push(reason);
    this.#syncing = false;
    for (const view of this.armedViews) armSession(false, view);
  }

  /** One call ends all freezes. What was typed meanwhile is an edit like any other. */
  unfreeze(): void {
    this._freezeStack.pop();
    this.invalidateSlice();
    this.#syncing = true;
    if (this.#editedFrozen) this.signalPushModelToMD(false, { ref: 'unfreeze' });
    this.#editedFrozen = false;
    for (const view of this.armedViews) armSession(true, view);
    // Views that left the store alone meanwhile catch up.
    for (const listener of [...this.#listeners]) listener();
  }

  /** The next record offered is looked at, whatever it is. */
  invalidateSlice(): void {
    this.#slice = undefined;
  }

  /** The model holds no record any more. */
  dispose(): void {
    const kept = this.leave();
    this.assign(this.#empty);
    if (kept) dispatch(kept);
  }
}

type PatientField =
  | ('id' | 'mt' | 'code' | 'rc' | 'firstName' | 'lastName' | 'billTo' | 'title' | 'gender' | 'email')
  | ('telephone' | 'postcode' | 'city' | 'country' | 'address' | 'birthDate' | 'comment' | 'tags' | 'com' | 'lang');

const patientFields: readonly PatientField[] = [
  'id',
  'mt',
  'code',
  'rc',
  'firstName',
  'lastName',
  'billTo',
  'title',
  'gender',
  'email',
  'telephone',
  'postcode',
  'city',
  'country',
  'address',
  'birthDate',
  'comment',
  'tags',
  'com',
  'lang',
];

/** The demographics of the open patient. */
export class PatientData extends FormData<PatientRecord, FieldsOf<PatientRecord, PatientField>> {
  readonly refType = 'patient';
  protected readonly armedViews = ['session'] as const;
  #event: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    super(patientFields);
  }

  pullFromStore(record: PatientRecord | null | undefined, patientId?: string): boolean {
    return this.pull(record, { patientId });
  }

  protected stateToData(record: PatientRecord) {
    return record as FieldsOf<PatientRecord, PatientField>;
  }

  dataToState(): PatientRecord {
    return this.values;
  }

  protected override leave(): Action | undefined {
    clearTimeout(this.#event); // it would speak of the patient who was left
    return super.leave();
  }

  protected toStore(data: PatientRecord, patientId: string): Action {
    return redPatientPartialUpdate({ patientId, data });
  }

  protected override recordEdit(edit: PageEvents['PATIENT_DATA_CHANGED']): void {
    clearTimeout(this.#event);
    this.#event = setTimeout(() => {
      if (!this.isFrozen()) eventAggregator.publish('PATIENT_DATA_CHANGED', edit);
    }, config.debounce.model.patient);
    const { code } = this.values;
    const isOfPatient = sessionDataModel._storePatientId === this._storePatientId;
    if (code && isOfPatient && !sessionDataModel.values.code) sessionDataModel.edit('code', code);
    super.recordEdit(edit);
  }
}

/** Whether an entry holds no section, only the bookkeeping of its editor. */
export const isEmptyDocument = (data: DekurzJSON | null | undefined): boolean => Object.keys(data ?? {}).every((code) => code === '_');

interface DocumentRecord extends Stamped {
  readonly data?: DekurzJSON;
}

/** An entry or an accounting copy: stored as sections, edited as markup. The markup in `content` is what holds. */
abstract class DocumentData<R extends DocumentRecord, V extends Stamped & { readonly content: string | null }> extends FormData<R, V> {
  protected override sourceOf(field: keyof V): keyof R {
    return field === 'content' ? 'data' : super.sourceOf(field);
  }

  protected get data(): DekurzJSON {
    return dekurzToJSON(this.values.content ?? '');
  }

  /** Whether there is no section in it. */
  isEmpty(): boolean {
    return isEmptyDocument(this.data);
  }
}

type SessionField =
  | ('id' | 'mt' | 'time' | 'ownerId' | 'data' | 'summary' | 'billTo' | 'state' | 'state_' | 'type' | 'code')
  | ('timeReportProper' | 'timeReportAmended' | 'u' | 'createdBy' | 'force');

interface SessionValues extends FieldsOf<SessionRecord, SessionField> {
  readonly content: string | null;
}

/** Whether the server has the entry as closed, though it may be open here to be changed. */
export const isClosed = ({ state, state_ }: { readonly state?: number | null; readonly state_?: number | null }): boolean =>
  testHrState(state, hrStates.closed) || testHrState(state_, hrStates.closed);

const isoText = <T>(time: T): T | string => (time instanceof Date ? time.toISOString() : time);

/** The entry that is being written. */
export class SessionData extends DocumentData<SessionRecord, SessionValues> {
  readonly refType = 'session';
  protected readonly armedViews: readonly VmName[] = ['session', 'session'];

  constructor() {
    super([
      'id',
      'mt',
      'time',
      'content',
      'ownerId',
      'data',
      'summary',
      'billTo',
      'state',
      'state_',
      'type',
      'code',
      'timeReportProper',
      'timeReportAmended',
      'u',
      'createdBy',
      'force',
    ]);
  }

  get _storeSessionId(): string | undefined {
    return this.bound.secId;
  }

  pullFromStore(record: SessionRecord | null | undefined, patientId?: string, sessionId?: string): boolean {
    const isTaken = this.pull(record, { patientId, secId: sessionId });
    if (isTaken && record && isClosed(record)) this._grantSave = true;
    return isTaken;
  }

  protected stateToData(record: SessionRecord): Partial<SessionValues> {
    return { ...record, time: record.time || toSafeDate(), content: JSONToDekurz(record.data, getVeskSectionsForHrType(record.type)) };
  }

  dataToState(): Partial<SessionRecord> {
    const { content: _content, createdBy, ...fields } = this.values;
    return { ...fields, time: isoText(fields.time), ...(createdBy && { createdBy }), data: this.data } as Partial<SessionRecord>;
  }

  protected toStore(data: Partial<SessionRecord>, patientId: string, sessionId = ''): Action {
    return redSessionPartialUpdate({ patientId, sessionId, data });
  }
}

type ReportingField = 'id' | 'mt' | 'mode' | 'time' | 'data' | 'summary' | 'billTo' | 'state' | 'type' | 'code' | 'originHrId';

interface ReportingValues extends FieldsOf<ReportingRecord, ReportingField> {
  readonly content: string | null;
  readonly timeReportProper: string | null;
  readonly timeReportAmended: string | null;
}

/** The accounting copy of the current entry. Its times are the entry's, for reading only. */
export class SessionReportingData extends DocumentData<ReportingRecord, ReportingValues> {
  readonly refType = 'reporting';
  protected readonly armedViews: readonly VmName[] = ['session', 'session', 'reporting'];

  constructor() {
    super([
      'id',
      'mt',
      'mode',
      'time',
      'timeReportProper',
      'timeReportAmended',
      'content',
      'data',
      'summary',
      'billTo',
      'state',
      'type',
      'code',
      'originHrId',
    ]);
  }

  get _storeSessionReportingId(): string | undefined {
    return this.bound.secId;
  }

  /** Store key of the entry that the copy is of. */
  get _storeOriginSessionId(): string | null | undefined {
    return this.values.originHrId;
  }

  pullFromStore(record: ReportingRecord | null | undefined, patientId?: string, reportingId?: string): boolean {
    return this.pull(record, { patientId, secId: reportingId });
  }

  protected stateToData(record: ReportingRecord): Partial<ReportingValues> {
    const entry = selSession(globalState(), record.patientId, record.originHrId);
    if (!entry) console.error('reporting.stateToData: originHr missing');
    const { time = record.time, timeReportProper = null, timeReportAmended = null } = entry ?? {};
    return { ...record, time, timeReportProper, timeReportAmended, content: JSONToDekurz(record.data) };
  }

  dataToState(): Partial<ReportingRecord> {
    const {
      summary: _summary,
      time: _time,
      timeReportProper: _proper,
      timeReportAmended: _amended,
      content: _content,
      ...fields
    } = this.values;
    return { ...fields, data: this.data } as Partial<ReportingRecord>;
  }

  protected toStore(data: Partial<ReportingRecord>, patientId: string, sessionId = ''): Action {
    return redSessionReportingPartialUpdate({ patientId, sessionId, data });
  }
}

export const patientDataModel = new PatientData();
export const sessionDataModel = new SessionData();
export const sessionReportingDataModel = new SessionReportingData();

const liveModels = [patientDataModel, sessionDataModel, sessionReportingDataModel] as const;
export type LiveModel = (typeof liveModels)[number];

/** Whether a model holds the record; `id` is the server's, which the model may know before it learns the new store key. */
export const holdsRecord = (model: LiveModel, { type, primId, secId }: Ref, id?: string | null): boolean =>
  model.refKey === buildRefKey(type, primId, secId) || Boolean(id && model.refType === type && model.values.id === id);

export const findLiveModel = (ref: Ref, id?: string | null): LiveModel | undefined =>
  liveModels.find((model) => holdsRecord(model, ref, id));

export const freezeAllModels = (reason: string): void => {
  for (const model of liveModels) model.freeze(reason);
};
export const unfreezeAllModels = (): void => {
  for (const model of liveModels) model.unfreeze();
};

/** Ends a model: it holds nothing, and is not frozen. */
export function destroyModel(model: LiveModel | null | undefined): void {
  model?.dispose();
  model?.unfreeze();
}

/** A model of its own for a stored entry, ended by the caller with `destroyModel`; false without such an entry. */
export function getSessionModel(patientId: string, storeKey: string): SessionData | false {
  const record = selSession(globalState(), patientId, storeKey);
  if (!record) return false;
  const model = new SessionData();
  model.pullFromStore(record, patientId, storeKey);
  return model;
}

type StoredDocument = SessionRecord | ReportingRecord | PatientRecord;

/** A stored record as it is, to be saved without an editor. A first save gives it the server's id. */
export class StoreModel {
  readonly #record: StoredDocument;
  id: string | null | undefined;

  constructor(record: StoredDocument) {
    this.#record = record;
    this.id = record.id;
  }

  exportJson(): StoredDocument {
    return this.#record;
  }
}

/** The same for a record that the store doesn't have: it holds a copy, and the store learns nothing of its save. */
export class JsonModel extends StoreModel {
  readonly marks: SaveMarks;

  constructor(record: StoredDocument, marks: SaveMarks = {}) {
    super(JSON.parse(JSON.stringify(record)));
    this.marks = marks;
  }
}

interface EditorView {
  _armed?: number;
}

/**
 * Whether an editor must load its content from the store again: another record, other sections, or a freeze since the last
 * time, which the view counted.
 */
export function hasJsonSliceChanged(
  previous: { readonly data?: DekurzJSON } | null | undefined,
  current: { readonly data?: DekurzJSON } | null | undefined,
  view?: EditorView,
): boolean {
  if (!previous || !current) return true;
  if (!view?._armed) return previous.data !== current.data;
  view._armed = 0;
  return true;
}
