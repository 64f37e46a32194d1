import { hrStates, hrTypes, patientModes, testHrState } from 'shared/cs/entries';
import { escapeHtml } from 'shared/escape-html';
import type { Appointment, UiMessage } from 'shared/md';
import { newId } from 'shared/new-id';
import { createCbNavigateToEditDekurz } from '#libs/callback-repo';
import { logTimeReset, logTimeSetState, printLogTimeSummary } from '#libs/dev-tools';
import { qvSafeNet } from '#libs/journal';
import { buildRefKey } from '#libs/ref-helpers';
import { dispatch, globalState } from '#libs/store';
import { blurActiveElement, getVmRef } from '#libs/view-models';
import { qvDispatchUiMessage } from '#libs/window-functions';
import { sagaMetaAction, selBusy, serNavigateTo, serOpenDocById } from '#reducers/app';
import { sagaDeleteAppointment, sagaSaveAppointment } from '#reducers/appointments';
import {
  type SessionRecord,
  selCurrentPatient,
  selCurrentPatientId,
  selCurrentPatientSessionId,
  selCurrentPatientSessionsItemsNotDeleted,
  serChangeCurrentPatientMode,
  serCreatePatient,
  serDevDeleteHrs,
  serHrAppendObj,
  serHrAppendSectionPreukazTrvaniaDpn,
  serPrepareNewHr,
  serSwitchCurrentPatient,
} from '#reducers/patient';
import { sagaSearchEmit } from '#reducers/search';
import type { Action } from '#reducers/slice';
import { selStackPatientsMap } from '#reducers/stack';
import { redStoreChangeSave } from '#reducers/store-changes';
import { sessionDataModel } from '#resources/models/live';
import { searchOnMdMulti } from '#sagas/apis/md-search';
import { apiS } from '#services/endpoints';

// Runs that work on the page over and over, as fast as nobody would, and measure it. Builds for use are without them.

/** Actions are put, with `_delay` the next task waits that long; a number only waits. */
type Put = Pick<Action, 'type'> & { readonly payload?: unknown; readonly _delay?: number };
type Result = Put | readonly Put[] | number | false | undefined;

interface Task {
  readonly name?: string;
  /** Answers a `Result`, or a promise of one. */
  readonly run: () => unknown;
}

interface Plan {
  readonly tasks: readonly Task[];
  /** How often all tasks run one after the other. Without it one is picked each time, for `autoDuration` minutes. */
  readonly repeat?: number;
  readonly autoDuration?: number;
  /** Milliseconds after a task that says nothing else. */
  readonly timeoutPerTask?: number;
  readonly verbose?: boolean;
}

// A plan that doesn't give them runs with those of the one before.
let timeoutPerTask = 5000;
let autoDuration = 5;

const pause = (milliseconds: number) => new Promise<void>((done) => setTimeout(done, milliseconds));
const pick = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)] as T;
const tell = (text: string, more: UiMessage = {}) => qvDispatchUiMessage({ tiny: true, text, ...more });

/** The run that is under way. */
let current: object | undefined;

export const automationRuns = (): boolean => current !== undefined;

export function automationStop(): void {
  tell('&gt; automation stop.');
  current = undefined;
  printLogTimeSummary();
  logTimeSetState(false);
}

async function runTask({ name = '', run }: Task, verbose: boolean): Promise<void> {
  if (verbose) tell(escapeHtml(name), { id: 'automation' });
  const result = (await run()) as Result;
  let wait = timeoutPerTask;
  if (typeof result === 'number') wait = result;
  else if (result) {
    for (const { _delay, ...action } of [result].flat() as readonly Put[]) {
      wait = _delay ?? wait;
      dispatch(sagaMetaAction(action));
    }
  }
  if (verbose) tell(escapeHtml(`${name} :: waiting ${wait}`), { id: 'automation', autoremove: wait });
  await pause(wait);
}

/** Starts a plan; while one runs, it ends that instead. */
export async function automationStart(name: string): Promise<void> {
  if (current) return automationStop();
  logTimeReset(true);
  const prepare = Object.hasOwn(plans, name) ? plans[name as keyof typeof plans] : undefined;
  if (!prepare) return console.error(`plan '${name}' is undefined`);
  const run = {};
  current = run;
  const plan: Plan | false = await prepare();
  if (!plan) current = undefined;
  if (!plan || current !== run) return;
  const { tasks, repeat, verbose = false } = plan;
  timeoutPerTask = plan.timeoutPerTask ?? timeoutPerTask;
  autoDuration = plan.autoDuration ?? autoDuration;
  const end = Date.now() + autoDuration * 60_000;
  for (let done = 0; current === run; done++) {
    if (repeat ? done === repeat * tasks.length : Date.now() >= end) return automationStop();
    if (!repeat) console.debug(`automation will end in ~ ${Math.ceil((end - Date.now()) / 60_000)} min`);
    await runTask(repeat ? (tasks[done % tasks.length] as Task) : pick(tasks), verbose);
  }
}

// --- What tasks have in common --------------------------------------------------------------------------------------

const patientId = () => selCurrentPatientId(globalState());
/** The ids of the open patient's entries. */
const entriesOf = (isMeant: (entry: SessionRecord) => boolean = () => true) =>
  [...selCurrentPatientSessionsItemsNotDeleted(globalState())].flatMap(([id, entry]) => (isMeant(entry) ? [id] : []));
const isIdle = () => selBusy(globalState()).active === 0;
const isWritable = () => isIdle() && Boolean(getVmRef('session'));

async function until(isSo: () => boolean, every = 200): Promise<void> {
  while (current && !isSo()) await pause(every);
}

const openPatient = (code: string, title = `pacient ${code}`) =>
  sagaSearchEmit({ query: `@pacient kod=${code}`, follow: 'initCurrentPatient', followParams: { title }, isOpen: false });

/** Patients of the made-up practice, by their ids and codes. */
async function testPatients(query = '@pacient nov') {
  const { items } = await searchOnMdMulti([query]);
  return items.map(({ itemId, displayCode1 }) => ({ id: itemId, code: String(displayCode1).replace('/', '') }));
}

/** Adds a text to the open entry as its editor would, and answers what the entry then holds; nothing without an editor. */
async function testEditor(text: string): Promise<string | undefined> {
  const view = getVmRef('session');
  if (!view) return void console.info('no vmSession');
  await view.takeSections?.([{ section: 't', fields: { t: text } }], () => true);
  return sessionDataModel.values.content ?? '';
}

let failures = 0;

async function writeAndRead(step: string, text: string): Promise<void> {
  const result = await testEditor(text);
  if (result !== undefined && !result.includes(text)) {
    failures += 1;
    qvSafeNet('err-auto:test', { step, testOk: false, result }, true);
    tell(`testEditor failed: ${failures} times`, { id: 'auto-test', severity: 10 });
  }
  blurActiveElement();
}

// --- The plans, by what is done before the first task ---------------------------------------------------------------

/** A patient's record is opened, written and left all day long. */
function lovCycle(): Plan {
  let counter = 0;
  let times: number[] = [];
  failures = 0;
  const codes = Object.values(selStackPatientsMap(globalState())).flatMap(({ code }) => code ?? []);
  const note = () => void times.push(Date.now());
  const modeOf = (mode: 'history' | 'split') => (patientId() ? { ...serChangeCurrentPatientMode({ mode }), _delay: 100 } : 200);
  const tasks: Task[] = [
    {
      name: '>> open random patient',
      run: () => {
        if (patientId() || codes.length === 0) return 200;
        note();
        return { ...openPatient(pick(codes)), _delay: 100 };
      },
    },
    {
      name: '>> wait for load finished',
      run: () =>
        pause(100).then(() =>
          until(isIdle)
            .then(note)
            .then(() => 100),
        ),
    },
    {
      name: '>> wait for mode changed...',
      run: () =>
        until(isWritable)
          .then(note)
          .then(() => 10),
    },
    {
      name: '>> log times',
      run: () => {
        const gaps = times.slice(1).map((time, at) => time - (times[at] ?? time));
        const store = JSON.stringify(globalState()).length;
        qvSafeNet('auto:time', { times: gaps, store, c: counter, hrCount: entriesOf().length }, true);
        times = [];
        tell(`load times [${counter}]: ${gaps.join(' / ')}`, { id: 'auto-times', severity: 1 });
        return 20;
      },
    },
    {
      name: '>> create new dekurz || select another dekurz',
      run: () => {
        // No editor ever comes for a closed one.
        const isOther = (id: string) => id !== selCurrentPatientSessionId(globalState());
        const others = entriesOf(({ state }) => testHrState(state, hrStates.open)).filter(isOther);
        if (others.length > 0) {
          const target = { patientId: patientId(), sessionId: pick(others), changeMode: patientModes.MODE_SPLIT, allowEditClosed: false };
          return { ...serSwitchCurrentPatient(target), _delay: 100 };
        }
        return pick([100, { ...serPrepareNewHr({ defaultSessionTitle: `new session ${counter}`, switch: true }), _delay: 100 }]);
      },
    },
    { name: '>> wait for editor...', run: () => until(isWritable).then(() => 10) },
    {
      name: '>> write something...',
      run: async () => {
        const day = new Date();
        day.setDate(day.getDate() - day.getDay() + 1 + Math.floor(Math.random() * 20));
        sessionDataModel.edit('time', day.toISOString());
        sessionDataModel.edit('summary', `result = ${counter + 1}`);
        await writeAndRead('>> write something...', `${counter} will become +1`);
        return Math.random() < 4 / 11 ? 300 : 200;
      },
    },
    { name: '>> goto history', run: () => pick([100, modeOf('history')]) },
    { name: '>> switch mode random', run: () => modeOf('split') },
    { name: '>> wait for editor...', run: () => until(isWritable, 100).then(() => 10) },
    {
      name: '>> write some more...',
      run: async () => {
        await writeAndRead('>> write some more...', `result = ${counter++}`);
        return Math.random() < 7 / 11 ? 200 : 100;
      },
    },
    { name: '>> goto cakaren | maybe close', run: () => 200 },
  ];
  return { repeat: 300, timeoutPerTask: 200, verbose: true, tasks };
}

/** Another patient is opened right after something was written. */
async function looseData(): Promise<Plan | false> {
  const patient = selCurrentPatient(globalState())?.id;
  const other = (await testPatients()).find(({ id }) => id !== patient);
  if (!other || !patient) return false;
  let written = '';
  let expected = '';
  const tasks: Task[] = [
    { name: '>> modify HR', run: () => serSwitchCurrentPatient({ patientId: patient, changeMode: patientModes.MODE_SESSION }) },
    {
      name: 'taking >>',
      run: async () => {
        written = `written at ${Date.now()}`;
        await testEditor(written);
        expected = JSON.stringify(sessionDataModel.toJson().data);
        return 1;
      },
    },
    {
      name: 'try to loose - by situation',
      run: () => {
        tell('story = openPatientB');
        return openPatient(other.code, '');
      },
    },
    {
      name: 'test',
      run: async () => {
        const entries = await apiS.ask('GET patients/:patientId/hrs', {}, { at: { patientId: patient } });
        const returned = entries.map(({ data = {} }) => JSON.stringify(data)).find((data) => data.includes(written)) ?? '{}';
        console.info(returned, expected);
        const [is, was] = [escapeHtml(returned), escapeHtml(expected)];
        tell(`test ${returned === expected ? 'OK' : 'FAILED!'} [ returned: ${is} VS <strong>expected</strong>: ${was} ]`);
      },
    },
  ];
  return { repeat: 1000, timeoutPerTask: 5000, verbose: true, tasks };
}

/** Three patients are opened in turn, each in an entry that must be his. */
async function mixup(): Promise<Plan | false> {
  const entries: { readonly patient: string; readonly code: string; readonly entry: string }[] = [];
  for (const { id, code } of (await testPatients()).slice(0, 3)) {
    const [entry] = await apiS.ask('GET patients/:patientId/hrs', {}, { at: { patientId: id } });
    if (entry) entries.push({ patient: id, code, entry: entry.id });
  }
  if (entries.length === 0) return false;
  let at = Math.floor(Math.random() * entries.length);
  const show = (more = '') => qvDispatchUiMessage({ id: 'test', text: `${entries[at]?.patient} &gt; ${entries[at]?.code}${more}` });
  const tasks: Task[] = [
    {
      name: '>> open next patient',
      run: () => {
        show();
        return { ...serOpenDocById({ docId: entries[at]?.entry ?? '', targetMode: 'history' }), _delay: 1000 };
      },
    },
    { name: '>> wait', run: () => 1300 },
    {
      name: '>> edit dekurz',
      run: () => {
        show(` &lt; ${patientId()}`);
        createCbNavigateToEditDekurz(entries[at]?.entry ?? '')();
        at = (at + 1) % entries.length;
        return 1300;
      },
    },
  ];
  return { repeat: 100, timeoutPerTask: 1000, verbose: true, tasks };
}

/** One entry is saved from two sides at once. */
function bang(): Plan | false {
  const [patient, [entry]] = [patientId(), entriesOf()];
  if (!patient || !entry) return false;
  let counter = 0;
  const intervals = Array.from({ length: 100 }, () => 100 * Math.PI * pick([1, 2, 3]));
  const later = (work: () => void) => {
    const interval = intervals.pop();
    if (interval !== undefined) setTimeout(work, interval);
  };
  const run = () => {
    const view = getVmRef('session');
    if (!view) return console.info('no vmSession');
    later(() => {
      const text = `bang on current ${++counter}`;
      tell(text, { id: 'automation-bang' });
      view.signalPushModelToMD?.(true, text);
    });
    later(() => {
      tell(`bang on ${entry} ${++counter}`, { id: 'automation-bang2' });
      dispatch(redStoreChangeSave({ id: buildRefKey('session', patient, entry) }));
    });
  };
  return { repeat: 100, timeoutPerTask: 500, tasks: [{ name: 'bang', run }] };
}

function createAppointments(): Plan | false {
  const patient = selCurrentPatient(globalState())?.id;
  if (!patient) return false;
  const next = new Date();
  next.setDate(next.getDate() + 1);
  next.setHours(8, 0);
  const appointment = (kind: string, type: string): Appointment => {
    const start = new Date(next);
    next.setMinutes(next.getMinutes() + 35);
    const end = new Date(next.getTime() - 5 * 60_000);
    const ref = { source: 'calendar', patientId: patient, objId: newId() } as const;
    return { title: `Testovaci Pacient - ${kind}`, start, end, patient: 'Testovaci Pacient', ref, type, description: '' };
  };
  const tasks: Task[] = [
    { name: 'create through OBJ', run: () => serHrAppendObj({ appoData: appointment('OBJ', 'O'), source: 'session', createHr: 2 }) },
    { name: 'create simple appo', run: () => sagaSaveAppointment({ data: appointment('simple', 'K'), source: 'calendar' }) },
  ];
  return { repeat: 3, timeoutPerTask: 2000, tasks };
}

function deleteAppointments(): Plan {
  const entries = () => {
    const hrIds = entriesOf(({ type, state }) => type === hrTypes.appointment || testHrState(state, hrStates.open));
    return hrIds.length > 0 && serDevDeleteHrs({ hrIds, redirectToHistory: false, silent: true });
  };
  const appointments = () =>
    globalState()
      .appointments.events.filter(({ id, ref }) => id && ref?.patientId === selCurrentPatient(globalState())?.id)
      .map((data) => sagaDeleteAppointment({ data, source: 'calendar' }));
  const tasks = [
    { name: 'delete HRS: Objednanie', run: entries },
    { name: 'delete appointments: all of this patient', run: appointments },
  ];
  return { repeat: 1, timeoutPerTask: 500, tasks };
}

function editor(timeout: number, around: readonly Task[] = []): Plan {
  let counter = 0;
  const write = { name: 'editor set get', run: () => writeAndRead('editor set get', String(counter++)) };
  const [before, after] = around;
  return { repeat: 100, timeoutPerTask: timeout, tasks: before && after ? [before, write, after] : [write] };
}

const switchTo = (changeMode: 'session' | 'history'): Task => ({
  name: 'editor set get',
  run: () => serSwitchCurrentPatient({ patientId: patientId(), changeMode }),
});

function countUpAndDown(): Plan {
  let number = 1;
  const step = (by: 1 | -1): Task => ({
    run: () => {
      number += by;
      return { type: 'RED_ADD_UI_MESSAGE', payload: { text: `test-1 ${number}` } };
    },
  });
  return { autoDuration: 1, timeoutPerTask: 500, tasks: [step(1), step(-1)] };
}

/** All ways through the page, in any order. */
async function navigate(): Promise<Plan> {
  const patients = await testPatients();
  let mode: 'history' | 'session' = 'session';
  const goTo = (route: string, params = {}): Task => ({ run: () => serNavigateTo({ route, params }) });
  const queries = ['@liek biso', '@liek fen', '@lekar mar', 'jan', '@zz t=s doplatok'];
  const tasks: Task[] = [
    {
      name: 'switch between history and session mode',
      run: () => {
        mode = mode === 'history' ? 'session' : 'history';
        return serNavigateTo({ route: 'patient', params: { mode } });
      },
    },
    { name: 'load random patient', run: () => patients.length > 0 && openPatient(pick(patients).code) },
    { run: () => sagaSearchEmit({ query: pick(queries), focusedIndex: 0, isOpen: true }) },
    goTo('patient', { mode: 'session' }),
    goTo('patient', { mode: 'history' }),
    goTo('home'),
    goTo('stack'),
    { run: () => entriesOf().length > 0 && serSwitchCurrentPatient({ patientId: patientId(), sessionId: pick(entriesOf()) }) },
  ];
  return { tasks };
}

const plans: Readonly<Record<string, () => Plan | false | Promise<Plan | false>>> = {
  'lov-cycle': lovCycle,
  'loose-data': looseData,
  mixup,
  bang,
  'appo-create': createAppointments,
  'appo-cleanup': deleteAppointments,
  'alterHr-test-pn': () => ({
    repeat: 1,
    timeoutPerTask: 500,
    tasks: [{ name: 'T_DPN', run: () => serHrAppendSectionPreukazTrvaniaDpn({ pnIds: ['F545454'] }) }],
  }),
  'editor-simple': () => editor(100),
  'editor-navigate': () => editor(500, [switchTo('session'), switchTo('history')]),
  test: countUpAndDown,
  x: navigate,
  creating: () => ({ tasks: [{ name: 'create patient', run: () => serCreatePatient({ query: 'Skúšobný Ján 8501011234' }) }] }),
};
