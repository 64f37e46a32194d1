import { idsOf, propsOf, type SearchItem } from 'shared/search-result';
import { canHaveDetail } from '#configs/class-options';
import { environment } from '#configs/environment';
import { lastKeyStroke } from '#configs/hotkeyConfig';
import type { BindingName } from '#configs/hotkeyMap';
import { idOf, type ResultAction, type SearchActions, searchFor } from '#configs/search-actions/base';
import { serverInfo } from '#configs/serverInfo';
import { openUrl } from '#libs/open-url';
import { eventAggregator } from '#libs/page-events';
import { loadPart } from '#libs/report-error';
import { dispatch, globalState } from '#libs/store';
import { selSite } from '#reducers/current-user';
import { endCharacter, sagaSearchEmit, sagaSearchPopupDetail } from '#reducers/search';

/** Searches for what is related to the item; offered when the item has the value by which that is found. */
const related = (
  label: string,
  key: BindingName,
  value: (item: SearchItem) => unknown,
  query: (value: string, item: SearchItem) => string,
) =>
  ({
    label,
    keyShortcut: lastKeyStroke(key),
    isAvailable: ([item]) => Boolean(value(item)),
    callback: ([item]) => searchFor(query(String(value(item)), item)),
  }) satisfies ResultAction;

const atcOf = (item: SearchItem) => idsOf(item).atc;

/** All that the server knows of the item. */
const detail: ResultAction = {
  label: 'Informácie',
  keyShortcut: lastKeyStroke('sbActionEnter'),
  isAvailable: ([{ classId }]) => canHaveDetail(classId),
  callback: ([item], { focusedIndex }) => dispatch(sagaSearchPopupDetail({ item, focusedIndex })),
};

/** Who may prescribe the drug, and for what. */
const limits: ResultAction = {
  label: 'Indikačné obmedzenia',
  keyShortcut: lastKeyStroke('sbAction5'),
  isAvailable: ([item]) => Boolean(atcOf(item)) && propsOf(item).io === true,
  callback: async ([item]) => {
    const loaded = await loadPart(() => import('#resources/components/popups.tsx'));
    await loaded?.uiHtmlPopup(`${serverInfo.endpointUrl}public/indikacne-obmedzenia/${encodeURIComponent(String(atcOf(item)))}.html`);
  },
};

const { drugDatabaseName, kbHost } = environment;
/** The desktop program knows it from its own settings: there a product can be taken back. A plain browser has what was built in. */
const drugDatabase = () => (selSite(globalState(), 'adc') ?? environment.drugDatabase)?.replace(/\/$/, '');

/** The item on the site of the drug database, and in the knowledge base. Each is offered if the program knows its address. */
const outside = (kind: 1 | 2 | 4, withToken = true): readonly ResultAction[] => [
  {
    label: `V ${drugDatabaseName ?? 'databáze liekov'}`,
    isAvailable: ([item]) => Boolean(drugDatabase() && idOf(item)),
    callback: ([item]) => openUrl(`${drugDatabase()}/hladaj?${new URLSearchParams({ q: String(idOf(item)), w: '1', p: String(kind) })}`),
  },
  {
    label: 'Externé informácie',
    isAvailable: ([item]) => Boolean(kbHost && idOf(item)),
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

/** Code lists, and the answers of the knowledge base. */
export const codeLists: SearchActions = {
  actions: {
    ...Object.fromEntries(PLAIN_LISTS.map((classId) => [classId, [detail]])),
    special: [
      {
        id: 'showHelp',
        label: 'Ukáž viac',
        icon: 'question_answer',
        isAvailable: ([item]) => Boolean(addressOf(item)),
        // A page of the data server's own manual is read without leaving the program.
        callback: async ([item]) => {
          const address = String(addressOf(item));
          if (/^https?:/.test(address)) return openUrl(address);
          const loaded = await loadPart(() => import('#resources/components/popups.tsx'));
          await loaded?.uiHtmlPopup(serverInfo.endpointUrl + address);
        },
      },
    ],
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
        // Some users have it on another key, known once they are logged in.
        get keyShortcut() {
          return lastKeyStroke('delete');
        },
        isAvailable: ([{ expandHistory }]) => Boolean(expandHistory),
        callback: ([item], { token }) => eventAggregator.publish('search_result_action', { action: 'delete_history', token, item }),
      },
      detail,
    ],
  },
  default: { special: () => 'showHelp' },
};
