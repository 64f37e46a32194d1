import { serverIdOf } from '#libs/record-ids';
import { dispatch, globalState } from '#libs/store';
import {
  redPushModelsToStore,
  selCurrentPatientId,
  selCurrentPatientMode,
  selCurrentPatientSessionId,
  selSeesReportingEditor,
  selSeesSessionEditor,
} from '#reducers/patient';

/** The views that workflows reach while they are on the screen. */
export const vmRegister = {
  app: 'app',
  calendarPage: 'calendarPage',
  stackPage: 'stackPage',
  patientPage: 'patientPage',
  demog: 'demog',
  history: 'history',
  reporting: 'reporting',
  session: 'session',
  searchBar: 'searchBar',
  editor: 'editor',
  template: 'template',
  mask: 'mask',
  settings: 'settings',
} as const;
export type VmName = keyof typeof vmRegister;

/** What a view lets workflows do; each offers what it can. */
export interface ViewModel {
  /** False: the view is registered still, but no longer shown. */
  isOnPage?(): boolean;
  /**
   * Takes the editor's content into the live model. Anything but true tells the entry's workflows to stop; asked for an action,
   * an empty entry answers the one that deals with it.
   */
  pushEditorToModel?(returnAction?: boolean, ref?: unknown): unknown;
  /** Waits for what the editor is still looking up of what was typed; nothing when it has all. */
  settled?(): Promise<void> | undefined;
  /** Something is half typed or being chosen for a field of the editor, and must find that field there. */
  isHalfDone?(): boolean;
  /** Something is written there that only the user's confirmation keeps. */
  isFilled?(): boolean;
  signalPushModelToMD?(immediately?: boolean, info?: unknown): void;
  focusEditor?(): void;
  /** Leads the keys to what the page is about. */
  mainFocus?(): void;
  /** The page may open a closed entry for writing the next time it is shown. */
  allowEditClosed?(): void;
  /** The section in which the caret is, or was last. */
  getLastFocusedSectionData?(): unknown;
  closeActiveDropdown?(): void;
  /**
   * Appends stored or described sections to the entry. Their codes are looked up first, then `mayCome` is asked. Answers whether
   * they stand there.
   */
  takeSections?(sections: unknown, mayCome: () => boolean): Promise<boolean>;
  /** The record is no longer frozen: what the store got meanwhile comes in, and what was written is taken up. */
  catchUp?(): void;
  /** What the search bar holds for whoever started its search. */
  readonly token?: unknown;
  /** Store key of the entry that is focused in the history. */
  readonly focusedSession?: string | null;
}

const views = new Map<VmName, ViewModel>();

/** A view enters itself here when it appears, and leaves with `unsetVmRef`. */
export const setVmRef = (name: VmName, { viewModel }: { readonly viewModel: ViewModel }): void => void views.set(name, viewModel);
export const unsetVmRef = (name: VmName): void => void views.delete(name);

export function getVmRef(name: VmName): ViewModel | false {
  const view = views.get(name);
  return view && view.isOnPage?.() !== false ? view : false;
}

const isVisible: { readonly [name in VmName]?: () => boolean } = {
  session: () => selSeesSessionEditor(globalState()),
  reporting: () => selSeesReportingEditor(globalState()),
  demog: () => true,
  template: () => true,
};

/** The view when it has an editor, and the user sees it. */
export function getVmPushable(name: VmName): ViewModel | null {
  const view = getVmRef(name) || undefined;
  return view?.pushEditorToModel && isVisible[name]?.() ? view : null;
}

/** Brings what is typed in the open editors into the live models. Answers what the entry's editor says, true without one. */
export function pushEditorsToModel(returnAction?: boolean, ref: unknown = { ref: 'pushEditorsToModel' }): unknown {
  getVmPushable('demog')?.pushEditorToModel?.(returnAction, ref);
  const session = getVmPushable('session');
  const answer = session ? session.pushEditorToModel?.(returnAction, ref) : true;
  getVmPushable('reporting')?.pushEditorToModel?.(returnAction, ref);
  getVmPushable('template')?.pushEditorToModel?.(returnAction, ref);
  return answer;
}

/** Takes the focus away. An editor then ends the editing of its field. */
export const blurActiveElement = (): void => (document.activeElement as HTMLElement | null)?.blur?.();
/**
 * Ends the editing of a field. A workflow also waits for the code that was typed there: once its entry is left, nobody looks it up.
 * Of a page that keeps its own document it waits for the saving.
 */
export function blurEditors(): Promise<void> | undefined {
  blurActiveElement();
  const editor = getVmPushable('session') ?? getVmPushable('reporting') ?? getVmPushable('template');
  return (editor ?? (getVmRef('mask') || undefined))?.settled?.();
}

/** So that a workflow finds what the user has typed. */
export function flushEditors(): void {
  blurEditors();
  pushEditorsToModel();
}

export const pushModelsToStore = (dbgRef?: unknown): void => void dispatch(redPushModelsToStore({ dbgRef }));

export function signalPushModelsToMD(immediately?: boolean, info?: unknown): void {
  getVmPushable('session')?.signalPushModelToMD?.(immediately, info);
  getVmPushable('reporting')?.signalPushModelToMD?.(immediately, info);
}

export function focusEditorIfPossible(): void {
  const view = getVmRef('session') || getVmRef('reporting') || getVmRef('template');
  if (view) view.focusEditor?.();
}

export function getHistoryFocusedSession(): string | null | undefined {
  const history = getVmRef('history');
  return history ? history.focusedSession : undefined;
}

export function closeAllActiveDropdowns(): void {
  const session = getVmRef('session');
  if (session) session.closeActiveDropdown?.();
}

/** The focused element; with ids also those of itself and of all around it, nearest first. */
export function getActiveElement(withIds = false): { readonly e: Element | null; readonly ids?: readonly string[] } {
  const e = document.activeElement;
  if (!withIds) return { e };
  const ids: string[] = [];
  for (let element = e; element; element = element.parentElement) if (element.id) ids.push(element.id);
  return { e, ids };
}

const states: string[] = [];

/** Marks that a long workflow runs; `popUiState` takes the last mark away. */
export const pushUiState = (name: string): void => void states.push(name);
export const popUiState = (): string | undefined => states.pop();
export const isInsideUiState = (name: string): boolean => states.includes(name);

/** What this page shows, as the server is told. */
export function uiStateToMd() {
  const state = globalState();
  const [patientId, sessionId] = [selCurrentPatientId(state), selCurrentPatientSessionId(state)];
  return {
    patientId: patientId && serverIdOf(patientId),
    sessionId: sessionId && serverIdOf(sessionId),
    mode: selCurrentPatientMode(state),
    identity: state.currentUser.ci,
    user: state.currentUser.userName,
  };
}
