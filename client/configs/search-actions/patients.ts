import { buildPersonFromSearch, type FoundPerson, isTempSessionId } from 'shared/cleverData';
import { patientModes } from 'shared/cs/entries';
import type { PatientRecord } from 'shared/records';
import { idsOf, propsOf, type SearchItem } from 'shared/search-result';
import { lastKeyStroke } from '#configs/hotkeyConfig';
import hotkeyMap from '#configs/hotkeyMap';
import { closeSearchBar, isInContext, type ResultAction, type SearchActions, textOf } from '#configs/search-actions/base';
import {
  cmdCalendarRezervuj,
  createCbAddToStackAndShow,
  createCbGotoPatient,
  createCbNavigateTo,
  createCbSearchTerms,
  keepTypingForCard,
} from '#libs/callback-repo';
import { tellReason } from '#libs/open-from-stack';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { selRouteName } from '#reducers/app';
import { type ForPatient, forNewAppointments, redChangeDefaultPatient, redSetAppointmentToMove } from '#reducers/appointments';
import { selCurrentUser, selPreferredPatientMode, selUserPrefs } from '#reducers/current-user';
import { sagaMemoEdit } from '#reducers/memo';
import {
  type PatientMode,
  type SwitchPatient,
  sagaCreatePatientMd,
  selCurrentPatientSessionId,
  selSeesSessionEditor,
  serCreatePatient,
  serSwitchCurrentPatient,
} from '#reducers/patient';
import { redSearchSaveUi, sagaSearchPopupDetail, selSearchContext, selSearchContextParams } from '#reducers/search';

/** A patient is chosen. */
function closeSearch(focusedIndex: number): void {
  const clears = selCurrentUser(globalState()).prefs?.clearAfterPatientLoad;
  dispatch(redSearchSaveUi({ isOpen: false, focusedIndex, ...(Boolean(clears) && { query: '' }) }));
}

/** Closes the search bar and then opens the patient. */
function openPatient(item: SearchItem, focusedIndex: number, mode?: PatientMode, { sessionId, ...options }: SwitchPatient = {}) {
  closeSearch(focusedIndex);
  createCbGotoPatient(item.itemId, mode, sessionId || undefined, options)();
}

const sessionMode = () =>
  selPreferredPatientMode(globalState()) === patientModes.MODE_SPLIT ? patientModes.MODE_SPLIT : patientModes.MODE_SESSION;

/** What a table or an overview, from which a patient is looked for, wants done once he is open. */
interface Errand {
  readonly type?: 'applyDekurz' | 'editorAction' | 'reduxAction';
  readonly sessionId?: string;
  readonly useCurrentSession?: boolean;
  readonly focusSessionId?: string;
  readonly forcePrepareNewSession?: boolean;
  readonly data?: { readonly patientData?: PatientRecord };
}
const ERRANDS = ['applyDekurz', 'editorAction', 'reduxAction'];
const GRID = 'grid-view-patient';
const MAIL = 'mail-attachment';
const errandOf = (...contexts: readonly string[]): Errand | undefined => {
  const state = globalState();
  return contexts.includes(selSearchContext(state) ?? '') ? ((selSearchContextParams(state) as Errand | null) ?? undefined) : undefined;
};
const inHand = (errand: Errand, usual?: Errand['type']): SwitchPatient => {
  const type = errand.type && ERRANDS.includes(errand.type) ? errand.type : usual;
  return type ? { [type]: errand } : {};
};

/** Opens the entry that the errand is for, or a new one. */
function sessionForErrand(): SwitchPatient {
  const errand = errandOf(GRID, 'patient-overview');
  if (!errand) return {};
  const state = globalState();
  const isGrid = isInContext(GRID);
  const current = errand.useCurrentSession && selSeesSessionEditor(state) ? selCurrentPatientSessionId(state) : undefined;
  const sessionId = errand.sessionId || current;
  return {
    ...inHand(errand, isGrid ? 'applyDekurz' : 'editorAction'),
    forcePrepareNewSession: isGrid ? errand.forcePrepareNewSession !== false : Boolean(errand.forcePrepareNewSession),
    ...(sessionId && !isTempSessionId(sessionId) && { sessionId }),
  };
}

function historyForErrand(): SwitchPatient {
  const errand = errandOf(GRID);
  return errand?.focusSessionId ? { focusSessionId: errand.focusSessionId, ...inHand(errand) } : {};
}

const codeOf = (item: SearchItem) => idsOf(item).code as string | undefined;

const AFTER_CHOICE = 50;

/** Whom the next appointments are for. Who is looked for in the middle of a move, as at a call, is booked, and nobody else is moved. */
function planFor(patient: ForPatient): void {
  dispatch(redSetAppointmentToMove());
  dispatch(redChangeDefaultPatient(patient));
  createCbNavigateTo('calendar')();
}

const ofCalendar: readonly ResultAction[] = [
  {
    id: 'add-to-calendar',
    label: 'Naplánuj termín',
    icon: 'playlist_add_check',
    keyShortcut: hotkeyMap.sbAddToCalendar,
    callback: ([item], { focusedIndex }) => {
      const { lastName, firstName, birthDate, email, tel } = propsOf(item) as Readonly<Record<string, string | undefined>>;
      closeSearchBar(focusedIndex);
      planFor(
        forNewAppointments({ id: item.itemId, code: codeOf(item), lastName, firstName, birthDate, email, telephone: tel } as PatientRecord),
      );
    },
  },
  {
    id: 'calendar-list',
    label: 'Zobraziť termíny objednania',
    icon: 'event_note',
    keyShortcut: hotkeyMap.searchAppoList,
    isAvailable: ([item]) => Boolean(codeOf(item)),
    callback: ([item]) => createCbSearchTerms(codeOf(item))(),
  },
  {
    id: 'calendar-propose',
    label: 'Odporučiť termín objednania',
    icon: 'event_available',
    keyShortcut: hotkeyMap.searchAppoPropose,
    isAvailable: ([item]) => Boolean(codeOf(item)),
    callback: ([item]) => createCbSearchTerms(codeOf(item), cmdCalendarRezervuj)(),
  },
];

const actions: readonly ResultAction[] = [
  {
    id: 'initCurrentPatient',
    label: 'setCurrentPatient',
    icon: 'assignment_ind',
    invisible: true,
    callback: ([item], { focusedIndex, followParams }) => {
      const cbDone = (error: unknown) => error || tellReason(item.itemId, String(followParams?.reasonComment ?? ''));
      openPatient(item, focusedIndex, undefined, { reload: true, cbDone });
    },
  },
  {
    id: 'open-demographics',
    label: 'Údaje',
    icon: 'assignment_ind',
    keyShortcut: lastKeyStroke('pagePacientDemographics'),
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, patientModes.MODE_DEMOGRAPHICS),
  },
  {
    id: 'open-session',
    label: 'Vyšetrenie',
    icon: 'assignment',
    keyShortcut: lastKeyStroke('pagePacientSession'),
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, sessionMode(), sessionForErrand()),
  },
  {
    id: 'open-history',
    label: 'História',
    icon: 'history',
    keyShortcut: lastKeyStroke('pagePacientHistory'),
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, patientModes.MODE_HISTORY, historyForErrand()),
  },
  {
    id: 'open-split',
    label: 'História & vyšetrenie',
    icon: 'chrome_reader_mode',
    keyShortcut: lastKeyStroke('pagePacientSplit'),
    callback: ([item], { focusedIndex, followParams }) => {
      const title = followParams?.title;
      openPatient(item, focusedIndex, patientModes.MODE_SPLIT, typeof title === 'string' ? { defaultSessionTitle: title } : {});
    },
  },
  {
    id: 'add-to-stack',
    label: 'Zaradiť do čakárne',
    keyShortcut: hotkeyMap.sbAddToCakaren,
    callback: ([item], { focusedIndex }) => {
      closeSearch(focusedIndex);
      createCbAddToStackAndShow(buildPersonFromSearch(item as unknown as FoundPerson))();
    },
  },
  ...ofCalendar,
  {
    id: 'memo-edit',
    label: 'Sumárny dekurz',
    icon: 'format_color_fill',
    callback: ([item], { focusedIndex }) => {
      closeSearchBar(focusedIndex);
      dispatch(sagaMemoEdit({ patientId: item.itemId, searchItem: item }));
    },
  },
  {
    id: 'store-mail-attachment',
    label: 'Ulož prílohu k pacientovi',
    isAvailable: () => isInContext(MAIL),
    callback: async ([item], { focusedIndex }) => {
      const { attachmentId, fn } = (selSearchContextParams(globalState()) ?? {}) as { attachmentId?: string; fn?: string };
      const { id: patientId, code: patientCode } = idsOf(item) as { id?: string; code?: string };
      const { qvMailAttachmentAction } = await import('#libs/mail-attachment');
      if (attachmentId) await qvMailAttachmentAction('store', attachmentId, { patientId, patientCode, fn });
      closeSearchBar(focusedIndex);
    },
  },
  {
    label: 'Informácie',
    icon: 'accessibility',
    keyShortcut: lastKeyStroke('sbActionEnter'),
    callback: ([item], { focusedIndex }) => dispatch(sagaSearchPopupDetail({ item, focusedIndex })),
  },
];

/** What Enter does with a patient depends on what he was looked for. */
function defaultAction(): string {
  if (errandOf(GRID)) return 'open-session';
  if (errandOf(MAIL)) return 'store-mail-attachment';
  return isForCalendar() ? 'add-to-calendar' : 'initCurrentPatient';
}

/** In the calendar a patient is looked for to book him a term, unless the user wants it otherwise. */
function isForCalendar(): boolean {
  const state = globalState();
  return selRouteName(state) === 'calendar' && selUserPrefs(state, 'calendar_prefs').gotoOnPatientOpen !== 'patient';
}

export const patients: SearchActions = {
  actions: { pacient: actions },
  default: { pacient: defaultAction },
  addable: {
    pacient: [
      {
        label: 'Vytvor nového pacienta a otvor',
        icon: 'perm_identity',
        keyShortcut: hotkeyMap.sbCreateNew,
        callback: (query) => {
          const errand = errandOf(GRID);
          // Who is new is completed in his card, unless an entry of his is to be written.
          const cbDone = keepTypingForCard(() => false);
          dispatch(serSwitchCurrentPatient({ patientId: null }));
          dispatch(
            serCreatePatient({
              cbDone,
              query: textOf(query),
              ...(errand && { ...inHand(errand, 'applyDekurz'), changeMode: sessionMode() }),
              ...(errand?.data?.patientData && { patientData: errand.data.patientData }),
            }),
          );
        },
      },
      {
        label: 'Vytvor nového pacienta (bez otvorenia)',
        icon: 'perm_identity',
        keyShortcut: hotkeyMap.sbCreateNewAlt,
        dontCloseDropdownOnSelect: true,
        callback: (query) => dispatch(sagaCreatePatientMd({ query: textOf(query) })),
      },
      {
        label: 'Naplánuj termín',
        icon: 'perm_identity',
        keyShortcut: hotkeyMap.sbCreateNewAltAlt,
        callback: (query) => planFor({ ...forNewAppointments(undefined), patient: textOf(query) }),
      },
    ],
    '*': [
      {
        label: 'Zapamätať v objednávke',
        icon: 'playlist_add_check',
        isAvailable: () => isInContext('appointment-contact'),
        callback: (query) => {
          setTimeout(() => {
            closeSearchBar();
            const data = { action: 'set_contact', query: textOf(query) };
            eventAggregator.publish('editor_field_action', { executeOnLastFocusedField: true, focusField: true, data });
          }, AFTER_CHOICE);
        },
      },
    ],
  },
};
