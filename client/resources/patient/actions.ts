import { isForeignHr } from 'shared/cleverData';
import { historyModes, hrStates, patientModes, testHrState } from 'shared/cs/entries';
import hotkeyMap from '#configs/hotkeyMap';
import { createCbGotoPatient, createCbNavigateToEditClosedDekurz, createCbNavigateToEditDekurz } from '#libs/callback-repo';
import { exclusiveTimeout } from '#libs/page-helpers';
import { globalState, globalStore } from '#libs/store';
import { canEditClosedSession } from '#libs/userPermissions';
import { focusEditorIfPossible } from '#libs/view-models';
import { redSetPageHistoryShowYears, selPageHistory, selPageSplit } from '#reducers/app';
import { selPreferredSessionMode } from '#reducers/current-user';
import {
  type PatientMode,
  redSetCurrentHistoryMode,
  redToggleSessionExpanded,
  type SessionRecord,
  selCurrentHistoryMode,
  selCurrentPatientId,
  selCurrentPatientMode,
  serPrepareNewHr,
} from '#reducers/patient';
import type { SpeedDialItem } from '#reducers/slice-reducers-helpers';

/** Something that can be done in the patient card. The first of those that share a key, and are available, takes it. */
export type CardAction = SpeedDialItem & Required<Pick<SpeedDialItem, 'isAvailable'>>;

const dispatch: ReturnType<typeof globalStore>['dispatch'] = (action) => globalStore().dispatch(action);
const isIn = (...modes: readonly PatientMode[]) => modes.includes(selCurrentPatientMode(globalState()) as PatientMode);
const { MODE_SPLIT, MODE_SESSION, MODE_HISTORY } = patientModes;
const showsHistory = () => isIn(MODE_SPLIT, MODE_HISTORY);
const lists = (mode: string) => selCurrentHistoryMode(globalState()) === mode;
const listsEntries = () => lists(historyModes.MODE_SESSIONS);
const hasOlder = () => {
  const { total, shown } = selPageHistory(globalState());
  return showsHistory() && total > shown;
};

/** Expands or collapses all entries that are listed. */
export function expandAll(isExpanded: boolean): void {
  const patientId = selCurrentPatientId(globalState());
  if (patientId) dispatch(redToggleSessionExpanded({ patientId, key: 'sessions', ...(isExpanded && { sessionId: true }) }));
}

export const leaveBin = (): void => void dispatch(redSetCurrentHistoryMode(historyModes.MODE_SESSIONS));

const CARET_RETURNS = 300;

/** `focusedEntry` tells which entry of the history has the focus. */
export function cardActions(focusedEntry: () => SessionRecord | undefined): readonly CardAction[] {
  const canEdit = () => {
    const entry = focusedEntry();
    // While the user writes, the key is the editor's.
    if (!entry || isForeignHr(entry.type) || selPageSplit(globalState()).focusedView === 'session') return false;
    return listsEntries() && showsHistory() && (!testHrState(entry.state, hrStates.closed) || canEditClosedSession(entry));
  };
  const edit = () => {
    const entry = focusedEntry();
    if (!entry?.id) return;
    const open = testHrState(entry.state, hrStates.closed) ? createCbNavigateToEditClosedDekurz : createCbNavigateToEditDekurz;
    open(entry.id)();
  };
  const prepareNew = () => {
    const targetMode = isIn(MODE_SPLIT) ? MODE_SPLIT : selPreferredSessionMode(globalState());
    dispatch(serPrepareNewHr({ switch: true, targetMode }));
    // A new entry in which nothing was written yet stays, and the caret returns to it.
    exclusiveTimeout('patient.newEntry', () => document.activeElement === document.body && focusEditorIfPossible(), CARET_RETURNS);
  };
  return [
    {
      label: 'Edituj dekurz',
      icon: 'mode_edit',
      keyShortcut: `${hotkeyMap.pagePacientHistoryEditSession}/${hotkeyMap.pagePacientHistoryEditSessionClosed}`,
      isAvailable: canEdit,
      action: edit,
    },
    {
      label: 'Vytvoriť nový dekurz',
      icon: 'add',
      keyShortcut: hotkeyMap.pagePacientHistoryCreateNewSession,
      isAvailable: () => listsEntries() && isIn(MODE_SPLIT, MODE_HISTORY, MODE_SESSION),
      action: prepareNew,
    },
    {
      label: 'Zobraz vymazané dekurzy',
      isAvailable: () => showsHistory() && listsEntries(),
      action: () => {
        createCbGotoPatient(null, MODE_HISTORY)();
        dispatch(redSetCurrentHistoryMode(historyModes.MODE_SESSIONS_BIN));
      },
    },
    {
      label: 'Zruš zobrazenie vymazaných dekurzov',
      isAvailable: () => showsHistory() && lists(historyModes.MODE_SESSIONS_BIN),
      action: leaveBin,
    },
    {
      label: 'Rozbaliť dekurzy s komentárom alebo prioritou',
      icon: 'collections_bookmark',
      keyShortcut: hotkeyMap.expandSessionsWithCommentOrPriority,
      isAvailable: () => listsEntries() && showsHistory(),
      action: () => {
        const patientId = selCurrentPatientId(globalState());
        if (patientId) dispatch(redToggleSessionExpanded({ patientId, autoChoice: 'withCommentOrPriority', key: 'sessions' }));
      },
    },
    {
      label: 'Nahraj staršie dekurzy (ďalšie 2 roky)',
      icon: 'expand_more',
      keyShortcut: hotkeyMap.loadMoreSessions,
      isAvailable: hasOlder,
      action: () => dispatch(redSetPageHistoryShowYears({ inc: 2 })),
    },
    {
      label: 'Nahraj staršie dekurzy (všetky)',
      icon: 'expand_more',
      keyShortcut: hotkeyMap.loadAllSessions,
      isAvailable: hasOlder,
      action: () => dispatch(redSetPageHistoryShowYears({ set: 100 })),
    },
  ];
}
