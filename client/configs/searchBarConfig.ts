import { isTempSessionId, parseSearchQuery } from 'shared/cleverData';
import { patientModes } from 'shared/cs/entries';
import { escapeHtml } from 'shared/escape-html';
import type { PatientRecord } from 'shared/records';
import { idsOf, propsOf, type SearchItem } from 'shared/search-result';
import { canHaveDetail } from '#configs/class-options';
import { environment } from '#configs/environment';
import hotkeyMap, { type BindingName } from '#configs/hotkeyMap';
import { defaultTags, validSourceTags } from '#configs/search-tags';
import { serverInfo } from '#configs/serverInfo';
import { createCbGotoPatient, createCbNavigateToSectionInHistory } from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { openUrl } from '#libs/open-url';
import { eventAggregator } from '#libs/page-events';
import { loadPart } from '#libs/report-error';
import { dispatch, globalState } from '#libs/store';
import { keepTypingFor, keepTypingForAddress } from '#libs/type-ahead';
import { selRouteName } from '#reducers/app';
import { selCurrentUser, selPreferredPatientMode } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import {
  type PatientMode,
  type SwitchPatient,
  sagaCreatePatientMd,
  selCurrentPatientId,
  selCurrentPatientSessionId,
  selSeesSessionEditor,
  serCreatePatient,
  serSwitchCurrentPatient,
} from '#reducers/patient';
import {
  endCharacter,
  redSearchSaveUi,
  type SearchState,
  sagaSearchEmit,
  sagaSearchPopupDetail,
  selSearchContext,
  selSearchContextParams,
  selSearchState,
} from '#reducers/search';

/** What a class of results offers, looks like and does on Enter. */

/** Where an action was chosen. */
export interface Chosen {
  readonly focusedIndex: number;
  /** What came with the search that runs the action on its only result. */
  readonly followParams?: SearchState['followParams'];
  /** The field that uses the search bar to pick a value. */
  readonly token?: unknown;
}

export interface ResultAction {
  /** Names the action for defaults, for choices of several items, and for searches that run it. */
  readonly id?: string;
  readonly label: string;
  readonly icon?: string;
  /** The action's key is the last step of this binding. */
  readonly key?: BindingName;
  /** The button of its own that the action has in the rows of prints: "action1" prints, "action2" asks for settings. */
  readonly advAct?: 'action1' | 'action2';
  /** Never in the menu; still run by its id. */
  readonly invisible?: boolean;
  readonly available?: (item: SearchItem, token: unknown) => boolean;
  /** Gets the item, or all that were chosen. */
  readonly callback: (items: readonly [SearchItem, ...SearchItem[]], chosen: Chosen) => unknown;
}

/** The last key of a binding: "alt+u" of "alt+k, alt+u". */
export const lastKeyStroke = (name: BindingName): string => String(hotkeyMap[name]).split(',').at(-1)?.trim() ?? '';

const close = (focusedIndex?: number) => dispatch(redSearchSaveUi({ isOpen: false, ...(focusedIndex !== undefined && { focusedIndex }) }));
const searchFor = (query: string) =>
  dispatch(sagaSearchEmit({ query: query + endCharacter, isOpen: true, focusedIndex: 0, results: [], focusEditor: true }));
const searchAgain = () =>
  dispatch(sagaSearchEmit({ results: [], query: selSearchState(globalState()).query, isOpen: true, focusEditor: true, rerun: true }));

const isInContext = (context: string) => selSearchContext(globalState()) === context;

// --- Patients -------------------------------------------------------------------------------------------------------

/** Closes the search bar and then opens the patient. */
function openPatient(item: SearchItem, focusedIndex: number, mode?: PatientMode, { sessionId, ...options }: SwitchPatient = {}) {
  const clears = selCurrentUser(globalState()).prefs?.clearAfterPatientLoad;
  dispatch(redSearchSaveUi({ isOpen: false, focusedIndex, ...(Boolean(clears) && { query: '' }) }));
  const giveUp = keepTypingFor(item.itemId);
  const cbDone = (error?: unknown) => {
    // Where there is no entry to write in, the caret that the keys wait for may never come.
    if (error || (document.activeElement === document.body && !selSeesSessionEditor(globalState()))) giveUp();
    options.cbDone?.(error);
  };
  setTimeout(createCbGotoPatient(item.itemId, mode, sessionId || undefined, { ...options, cbDone }));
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

const REASON = 30_000;

const patients: readonly ResultAction[] = [
  {
    id: 'initCurrentPatient',
    label: 'setCurrentPatient',
    icon: 'assignment_ind',
    invisible: true,
    callback: ([item], { focusedIndex, followParams }) => {
      const reason = followParams?.reasonComment;
      if (reason) {
        dispatch(redAddUiMessage({ text: `správa z čakárne: ${escapeHtml(String(reason))}`, patient: item.itemId, autoremove: REASON }));
      }
      openPatient(item, focusedIndex, undefined, { reload: true });
    },
  },
  {
    id: 'open-demographics',
    label: 'Údaje',
    icon: 'assignment_ind',
    key: 'pagePacientDemographics',
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, patientModes.MODE_DEMOGRAPHICS),
  },
  {
    id: 'open-session',
    label: 'Vyšetrenie',
    icon: 'assignment',
    key: 'pagePacientSession',
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, sessionMode(), sessionForErrand()),
  },
  {
    id: 'open-history',
    label: 'História',
    icon: 'history',
    key: 'pagePacientHistory',
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, patientModes.MODE_HISTORY, historyForErrand()),
  },
  {
    id: 'open-split',
    label: 'História & vyšetrenie',
    icon: 'chrome_reader_mode',
    key: 'pagePacientSplit',
    callback: ([item], { focusedIndex, followParams }) => {
      const title = followParams?.title;
      openPatient(item, focusedIndex, patientModes.MODE_SPLIT, typeof title === 'string' ? { defaultSessionTitle: title } : {});
    },
  },
];

// --- Code lists -----------------------------------------------------------------------------------------------------

/** Searches for what is related to the item; offered when the item has the value by which that is found. */
const related = (
  label: string,
  key: BindingName,
  value: (item: SearchItem) => unknown,
  query: (value: string, item: SearchItem) => string,
) =>
  ({
    label,
    key,
    available: (item) => Boolean(value(item)),
    callback: ([item]) => searchFor(query(String(value(item)), item)),
  }) satisfies ResultAction;

const atcOf = (item: SearchItem) => idsOf(item).atc;
const idOf = (item: SearchItem) => idsOf(item).id;

/** All that the server knows of the item. */
const detail: ResultAction = {
  label: 'Informácie',
  key: 'sbActionEnter',
  available: ({ classId }) => canHaveDetail(classId),
  callback: ([item], { focusedIndex }) => dispatch(sagaSearchPopupDetail({ item, focusedIndex })),
};

/** Who may prescribe the drug, and for what. */
const limits: ResultAction = {
  label: 'Indikačné obmedzenia',
  key: 'sbAction5',
  available: (item) => Boolean(atcOf(item)) && propsOf(item).io === true,
  callback: async ([item]) => {
    const loaded = await loadPart(() => import('#libs/popups.tsx'));
    await loaded?.uiHtmlPopup(`${serverInfo.endpointUrl}public/indikacne-obmedzenia/${encodeURIComponent(String(atcOf(item)))}.html`);
  },
};

const { drugDatabase, drugDatabaseName, kbHost } = environment;

/** The item on the site of the drug database, and in the knowledge base. Each is offered if the program knows its address. */
const outside = (kind: 1 | 2 | 4, withToken = true): readonly ResultAction[] => [
  {
    label: `V ${drugDatabaseName ?? 'databáze liekov'}`,
    available: (item) => Boolean(drugDatabase && idOf(item)),
    callback: ([item]) => openUrl(`${drugDatabase}/hladaj?${new URLSearchParams({ q: String(idOf(item)), w: '1', p: String(kind) })}`),
  },
  {
    label: 'Externé informácie',
    available: (item) => Boolean(kbHost && idOf(item)),
    callback: ([item], { token }) =>
      dispatch(
        sagaSearchEmit({
          query: `@? produkt ${idOf(item)}${endCharacter}`,
          isOpen: true,
          focusedIndex: 0,
          results: [],
          follow: 'showHelp',
          ...(withToken && { token: token ?? null, focusEditor: true }),
        }),
      ),
  },
];

/** Where the knowledge base says more. */
const addressOf = ({ detail }: SearchItem) => (detail as { readonly url?: string } | undefined)?.url;

/** Code lists whose items are only looked at. */
const PLAIN_LISTS = [
  'skupina',
  'ockovanie',
  'octyp',
  'oczrusenie',
  'alergen',
  'reakcia',
  'prejav',
  'merjednotka',
  'cinnost',
  'odbornost',
  'choroba',
  'zameranie',
  'labvys',
  'vykon',
  'drg',
  'psc',
  'atc',
];

// --- Templates and masks --------------------------------------------------------------------------------------------

/** Asks, and then deletes. Whoever changes his mind is back where he was. */
async function confirmDeletion(body: string, remove: () => Promise<unknown>): Promise<void> {
  const { wasCancelled } = await openPrompt({ body, focusCancel: true });
  if (!wasCancelled) await remove();
  searchAgain();
}

const templates = () => import('#sagas/apis/templates');

async function removeTemplates(ids: readonly string[]): Promise<void> {
  const { syncTemplatesWithRemoteDb, templatesRepo } = await templates();
  await Promise.all(ids.map((id) => templatesRepo.remove(id)));
  await syncTemplatesWithRemoteDb();
}

const SELECTED_TEMPLATES = 'Ste si istý, že chcete zmazať vybrané vzory?';

// --- Sections of earlier entries ------------------------------------------------------------------------------------

const canAddSections = () =>
  !isInContext('field-search') &&
  !isInContext('recept-storno') &&
  selRouteName(globalState()) === 'patient' &&
  selSeesSessionEditor(globalState());

const giveSections = (action: string) => async (items: readonly SearchItem[]) => {
  const patient = selCurrentPatientId(globalState());
  close();
  const { sectionsOfResults } = await import('#libs/found-sections');
  const section = sectionsOfResults(items);
  // Another patient may have been opened meanwhile: these are not his.
  if (selCurrentPatientId(globalState()) !== patient) return;
  eventAggregator.publish('editor_field_action', { executeOnLastFocusedField: true, data: { action, section } });
};

const showInHistory: ResultAction = {
  label: 'Otvoriť v histórii',
  key: 'sbActionOpen',
  callback: ([{ itemId, classId }]) => {
    const [, entryId = '', sectionId] = itemId.split('/');
    createCbNavigateToSectionInHistory(entryId, classId === 'zz_section' ? sectionId : undefined)();
  },
};

// --- All classes ----------------------------------------------------------------------------------------------------

/** The actions of each class in the order of the menu. Whoever builds the target of a further one adds it here. */
export const actionMap: Readonly<Record<string, readonly ResultAction[]>> = {
  ...Object.fromEntries(PLAIN_LISTS.map((classId) => [classId, [detail]])),
  special: [
    {
      id: 'showHelp',
      label: 'Ukáž viac',
      icon: 'question_answer',
      available: (item) => Boolean(addressOf(item)),
      callback: ([item]) => openUrl(String(addressOf(item))),
    },
  ],
  zdroj: [
    {
      id: 'get-data',
      label: 'Načítať údaje',
      icon: 'devices',
      key: 'devicesGetData',
      available: ({ actionFn }) => Boolean(actionFn),
      callback: ([item], { focusedIndex }) => {
        close(focusedIndex);
        return (item.actionFn as () => Promise<void>)();
      },
    },
  ],
  pacient: patients,
  liek: [
    related(
      'Lieky s rovnakou účinnou látkou',
      'sbAction1',
      (item) => (idsOf(item).ul as readonly unknown[] | undefined)?.[0],
      (substance) => `@liek ul="${substance}"`,
    ),
    related('Všetky lieky v rovnakej ATC skupine', 'sbAction2', atcOf, (atc) => `@liek atc=${atc}`),
    related('Všetky lieky s rovnakou farmakologickou skupinou', 'sbAction3', atcOf, (atc) => `@liek atc=${atc.slice(0, 5)}*`),
    related('Všetky generické lieky v rovnakej atc skupine', 'sbAction4', atcOf, (atc) => `@liek atc=${atc} gn=1`),
    limits,
    ...outside(1),
    detail,
  ],
  potravina: [...outside(2, false), detail],
  pomocka: [
    related(
      'Všetky pomôcky od tohto výrobcu',
      'sbAction1',
      (item) => idsOf(item).v,
      (maker) => `@pomocka v="${maker}"`,
    ),
    ...outside(4),
    detail,
  ],
  pzs: [related('Lekári u tohto PZS', 'sbAction1', idOf, (id) => `@lekar pzs=${id}`), detail],
  lekar: [
    related(
      'Podobný v rovnakom meste',
      'sbAction1',
      (item) => idsOf(item).psc,
      (psc, item) => `@lekar psc=${psc} odbor=${idsOf(item).odb}`,
    ),
    related(
      'U rovnakého poskytovatela',
      'sbAction2',
      (item) => idsOf(item).pzs,
      (pzs) => `@lekar pzs=${pzs}`,
    ),
    detail,
  ],
  diagnoza: [
    related('Diagnózy s rovnakóu podskupinou', 'sbAction1', idOf, (id) => `@diagnoza kod=${id.slice(0, 3)}*`),
    {
      label: 'Zmazať z histórie',
      key: 'delete',
      available: ({ expandHistory }) => Boolean(expandHistory),
      callback: ([item], { token }) => eventAggregator.publish('search_result_action', { action: 'delete_history', token, item }),
    },
    detail,
  ],
  vzor: [
    {
      label: 'zmazať',
      icon: 'delete',
      key: 'sbActionDelete',
      callback: ([item]) => confirmDeletion('Ste si istý, že chcete zmazať vzor?', () => removeTemplates([String(idOf(item))])),
    },
    {
      label: 'všetky vzory s rovnakým zdrojom',
      icon: 'filter_list',
      available: (item) => Boolean(propsOf(item).source),
      callback: ([item]) => searchFor(`@vzor zdroj="${propsOf(item).source}"`),
    },
    {
      label: 'zmazať všetky s rovnakým zdrojom',
      icon: 'delete_forever',
      available: (item) => Boolean(propsOf(item).source),
      callback: ([item]) =>
        confirmDeletion(SELECTED_TEMPLATES, async () => {
          const rows = await (await templates()).templatesRepo.getBySource(String(propsOf(item).source));
          await removeTemplates(rows.map(({ id }) => id));
        }),
    },
    {
      label: 'vložiť ako text',
      icon: 'text_format',
      key: 'insertTemplateAsText',
      available: (_item, token) => Boolean(token),
      callback: async ([item], { token }) => {
        const { _id, _rev, ...template } = await (await templates()).templatesRepo.getById(String(idOf(item)));
        const filled = { ...item, payloadSlim: { ...item.payloadSlim, props: template } };
        eventAggregator.publish('search_result_action', { action: 'insert_template_text', token, item: filled });
      },
    },
    {
      label: 'vkladať po sekciách',
      icon: 'toc',
      available: (_item, token) => Boolean(token),
      callback: ([item], { token }) => eventAggregator.publish('search_result_action', { action: 'continue_with_vzor', token, item }),
    },
    {
      label: 'do pamäťovej schránky',
      icon: 'archive',
      available: () => selRouteName(globalState()) === 'patient' && selSeesSessionEditor(globalState()),
      callback: ([item]) => {
        close();
        const template = { template: String(idOf(item)), isTemplateId: true };
        eventAggregator.publish('editor_field_action', { data: { action: 'template_to_clipboard', data: template } });
      },
    },
  ],
  maska: [
    {
      label: 'zmazať',
      key: 'sbActionDelete',
      callback: ([item]) =>
        confirmDeletion('Ste si istý, že chcete zmazať masku?', async () =>
          (await import('#sagas/apis/masks')).default.remove(String(idOf(item))),
        ),
    },
  ],
  zz_session: [showInHistory],
  zz_section: [
    {
      id: 'zz-substitute-section',
      label: 'Nahraď sekciu',
      key: 'sbSelectFocusedItem',
      available: () => isInContext('section-history-search'),
      callback: giveSections('substitute_section'),
    },
    showInHistory,
    {
      id: 'zz-add-section',
      label: 'Pridaj sekciu',
      key: 'sbAddSection',
      available: canAddSections,
      callback: giveSections('insert_section'),
    },
    {
      id: 'zz-add-section-end',
      label: 'Pridaj sekciu na koniec',
      key: 'sbAddSectionToEnd',
      available: canAddSections,
      callback: giveSections('append_section'),
    },
    {
      id: 'recept-storno',
      label: 'stornovať',
      icon: 'check',
      key: 'sbSelectFocusedItem',
      available: () => isInContext('recept-storno'),
      callback: (items) => {
        close();
        eventAggregator.publish('editor_field_action', { executeOnOpenerField: true, data: { action: 'select_multiple', items } });
      },
    },
  ],
};

/** What Enter and a double click do, by the id of the action. */
const defaultActions: Readonly<Record<string, () => string | undefined>> = {
  zdroj: () => 'get-data',
  special: () => 'showHelp',
  pacient: () => (errandOf(GRID) ? 'open-session' : 'initCurrentPatient'),
  zz_section: () =>
    ({ 'section-history-search': 'zz-substitute-section', 'recept-storno': 'recept-storno' })[selSearchContext(globalState()) ?? ''],
};

export interface BulkAction {
  readonly label: string;
  readonly icon: string;
  readonly key: BindingName;
  readonly run: (items: readonly [SearchItem, ...SearchItem[]], chosen: Chosen) => unknown;
}

const ofEach = (classId: string, id: string): BulkAction['run'] =>
  actionMap[classId]?.find((action) => action.id === id)?.callback ?? (() => {});

/** What can be done with several chosen items of a class. */
const bulkActions: Readonly<Record<string, () => readonly (BulkAction | false)[]>> = {
  vzor: () => [
    {
      label: 'zmazať',
      icon: 'delete',
      key: 'sbActionDelete',
      run: (items) => confirmDeletion(SELECTED_TEMPLATES, () => removeTemplates(items.map((item) => String(idOf(item))))),
    },
  ],
  zz_section: () => [
    isInContext('labvys-as-text') && {
      label: 'vložiť ako text',
      icon: 'check',
      key: 'sbSelectFocusedItem',
      run: (items) => {
        close();
        eventAggregator.publish('editor_field_action', { executeOnOpenerField: true, data: { action: 'insert_as_text', items } });
      },
    },
    isInContext('recept-storno') && {
      label: 'stornovať',
      icon: 'check',
      key: 'sbSelectFocusedItem',
      run: ofEach('zz_section', 'recept-storno'),
    },
    isInContext('section-history-search') && {
      label: 'Nahraď sekcie',
      icon: 'content_copy',
      key: 'sbSelectFocusedItem',
      run: ofEach('zz_section', 'zz-substitute-section'),
    },
    canAddSections() && { label: 'Pridaj sekcie', icon: 'add', key: 'sbAddSection', run: ofEach('zz_section', 'zz-add-section') },
    canAddSections() && {
      label: 'Pridaj sekcie na koniec',
      icon: 'add_circle_outline',
      key: 'sbAddSectionToEnd',
      run: ofEach('zz_section', 'zz-add-section-end'),
    },
  ],
};

/** Makes a new record out of what was typed. */
export interface AddableItem {
  readonly label: string;
  readonly icon: string;
  readonly key?: BindingName;
  /** The search bar stays open for what comes of it. */
  readonly dontCloseDropdownOnSelect?: boolean;
  readonly fnCreate: (query: string) => void;
}

/** What was typed beside tags and hints. */
const textOf = (query: string) => parseSearchQuery(query, defaultTags, validSourceTags).text;

const addableTags: Readonly<Record<string, readonly AddableItem[]>> = {
  pacient: [
    {
      label: 'Vytvor nového pacienta a otvor',
      icon: 'perm_identity',
      key: 'sbCreateNew',
      fnCreate: (query) => {
        const errand = errandOf(GRID);
        if (!errand) keepTypingForAddress(); // else his entry may be what is opened
        dispatch(serSwitchCurrentPatient({ patientId: null }));
        dispatch(
          serCreatePatient({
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
      key: 'sbCreateNewAlt',
      dontCloseDropdownOnSelect: true,
      fnCreate: (query) => dispatch(sagaCreatePatientMd({ query: textOf(query) })),
    },
  ],
};

export const searchBarConfig = {
  getActionFor: (item: SearchItem | undefined, token: unknown): readonly ResultAction[] =>
    !item || item.disabled ? [] : (actionMap[item.classId] ?? []).filter(({ available }) => !available || available(item, token)),

  getDefaultActionFor(item: SearchItem | undefined, token: unknown): ResultAction | undefined {
    const id = item && defaultActions[item.classId]?.();
    return id ? searchBarConfig.getActionFor(item, token).findLast((action) => action.id === id) : undefined;
  },

  getBulkActionsFor: (classId: string): readonly BulkAction[] => (bulkActions[classId]?.() ?? []).flatMap((action) => action || []),

  /** What can be created from the typed text; nothing without a name for it. */
  parseAddableActions(query: string): readonly AddableItem[] {
    const { tags, text } = parseSearchQuery(query, defaultTags, validSourceTags);
    if (!/^[\p{L}\d]/u.test(text)) return [];
    return [...new Set(tags)].flatMap((tag) => addableTags[tag] ?? []);
  },
};
