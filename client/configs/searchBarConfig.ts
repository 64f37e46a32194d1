import { parseSearchQuery } from 'shared/cleverData';
import { patientModes } from 'shared/cs/entries';
import hotkeyMap, { type BindingName } from '#configs/hotkeyMap';
import { defaultTags, validSourceTags } from '#configs/search-tags';
import { sessionInfo } from '#configs/session-info';
import { createCbGotoPatient, createCbNavigateToSectionInHistory } from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { eventAggregator } from '#libs/page-events';
import { globalState, globalStore } from '#libs/store';
import { keepTypingFor } from '#libs/type-ahead';
import { selRouteName } from '#reducers/app';
import { selCurrentUser, selPreferredPatientMode } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { type PatientMode, selCurrentPatientId, selSeesSessionEditor, serCreatePatient, serSwitchCurrentPatient } from '#reducers/patient';
import {
  endCharacter,
  redSearchSaveUi,
  type SearchItem,
  type SearchState,
  sagaSearchEmit,
  selSearchContext,
  selSearchState,
} from '#reducers/search';
import type { Action } from '#reducers/slice';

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

const dispatch = (action: Action) => void globalStore().dispatch(action);
type Values = Readonly<Record<string, unknown>>;
const idsOf = ({ payloadSlim }: SearchItem) => (payloadSlim?.ids ?? {}) as Values;
const propsOf = ({ payloadSlim }: SearchItem) => (payloadSlim?.props ?? {}) as Values;

/** The last key of a binding: "alt+u" of "alt+k, alt+u". */
export const lastKeyStroke = (name: BindingName): string => String(hotkeyMap[name]).split(',').at(-1)?.trim() ?? '';

const close = (focusedIndex?: number) => dispatch(redSearchSaveUi({ isOpen: false, ...(focusedIndex !== undefined && { focusedIndex }) }));
const searchFor = (query: string) =>
  dispatch(sagaSearchEmit({ query: query + endCharacter, isOpen: true, focusedIndex: 0, results: [], focusEditor: true }));
const searchAgain = () =>
  dispatch(sagaSearchEmit({ results: [], query: selSearchState(globalState()).query, isOpen: true, focusEditor: true, rerun: true }));

// --- Patients -------------------------------------------------------------------------------------------------------

/** Closes the search bar and then opens the patient. */
function openPatient(item: SearchItem, focusedIndex: number, mode?: PatientMode, options?: Parameters<typeof createCbGotoPatient>[3]) {
  const clears = selCurrentUser(globalState()).prefs?.clearAfterPatientLoad;
  dispatch(redSearchSaveUi({ isOpen: false, focusedIndex, ...(Boolean(clears) && { query: '' }) }));
  keepTypingFor(item.itemId);
  setTimeout(createCbGotoPatient(item.itemId, mode, undefined, options));
}

const sessionMode = () =>
  selPreferredPatientMode(globalState()) === patientModes.MODE_SPLIT ? patientModes.MODE_SPLIT : patientModes.MODE_SESSION;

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
        dispatch(redAddUiMessage({ text: `správa z čakárne: ${reason}`, patient: item.itemId, autoremove: REASON }));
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
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, sessionMode()),
  },
  {
    id: 'open-history',
    label: 'História',
    icon: 'history',
    key: 'pagePacientHistory',
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, patientModes.MODE_HISTORY),
  },
  {
    id: 'open-split',
    label: 'História & vyšetrenie',
    icon: 'chrome_reader_mode',
    key: 'pagePacientSplit',
    callback: ([item], { focusedIndex }) => openPatient(item, focusedIndex, patientModes.MODE_SPLIT),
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

const isInContext = (context: string) => selSearchContext(globalState()) === context;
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
  ],
  pomocka: [
    related(
      'Všetky pomôcky od tohto výrobcu',
      'sbAction1',
      (item) => idsOf(item).v,
      (maker) => `@pomocka v="${maker}"`,
    ),
  ],
  pzs: [related('Lekári u tohto PZS', 'sbAction1', idOf, (id) => `@lekar pzs=${id}`)],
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
  ],
  diagnoza: [
    related('Diagnózy s rovnakóu podskupinou', 'sbAction1', idOf, (id) => `@diagnoza kod=${id.slice(0, 3)}*`),
    {
      label: 'Zmazať z histórie',
      key: 'delete',
      available: ({ expandHistory }) => Boolean(expandHistory),
      callback: ([item], { token }) =>
        eventAggregator.publish('search_result_action', { action: 'delete_history', token, item: item as never }),
    },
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
        eventAggregator.publish('search_result_action', { action: 'insert_template_text', token, item: filled as never });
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
  pacient: () => 'initCurrentPatient',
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
  readonly fnCreate: (query: string) => void;
}

const addableTags: Readonly<Record<string, readonly AddableItem[]>> = {
  pacient: [
    {
      label: 'Vytvor nového pacienta a otvor',
      icon: 'perm_identity',
      key: 'sbCreateNew',
      fnCreate: (query) => {
        dispatch(serSwitchCurrentPatient({ patientId: null }));
        dispatch(serCreatePatient({ query: parseSearchQuery(query, defaultTags, validSourceTags).text }));
      },
    },
  ],
};

// --- Looks ----------------------------------------------------------------------------------------------------------

const icons: Readonly<Record<string, string | ((item: SearchItem) => string)>> = {
  pacient: 'perm_identity',
  pzs: 'present_to_all',
  lekar: 'contact_phone',
  atc: 'settings_input_component',
  diagnoza: 'announcement',
  mesto: 'my_location',
  vykon: 'class',
  drg: 'airline_seat_recline_extra',
  vysetrenie: 'airplay',
  stat: 'language',
  print: 'print',
  action: 'play_circle_outline',
  zdroj: 'devices',
  vzor: (item) => {
    const { hide, source } = propsOf(item);
    return hide ? 'visibility_off' : source ? 'copyright' : 'picture_in_picture';
  },
  maska: 'filter_list',
  potravina: 'shopping_basket',
  zz_session: (item) => String(sessionInfo({ type: String(propsOf(item).type) } as never, 'type-icon') || ''),
  zz_section: 'list',
  napoveda: 'help_outline',
  video: 'video_library',
  informacie: 'description',
  link: 'open_in_browser',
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

  iconOf(item: SearchItem): string {
    const icon = icons[item.classId] ?? '';
    return typeof icon === 'function' ? icon(item) : icon;
  },
};
