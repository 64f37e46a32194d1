import type { StoreState } from '#reducers/index';
import { selStackOrderById } from '#reducers/stack';

/** What the status bar says of the focused element, as HTML, and the place that decides about the keys shown. */
export type Hint = readonly [text: string, focus: string | null];

/** A key with its caption. One that is clickable can also be pressed with the mouse. */
export type ShownKey = readonly [label: string, caption: string, isClickable?: boolean];

const PATIENTS: Hint = [
  'Hľadajte pacienta podľa mena alebo rodného čísla. Stlačte <kbd>Ctrl</kbd>+<kbd>medzera</kbd> pre výber inej oblasti vyhľadávania.',
  'search@patient',
];
const MEDICINES: Hint = ['Hľadajte lieky.', 'search@liek'];
const NONE: Hint = ['', null];

const bySources: Readonly<Record<string, Hint>> = { pacient: PATIENTS, liek: MEDICINES, 'atc,liek,potravina': MEDICINES };

/** Words without a tag are searched among the patients. */
export function detectSearchBarHint(query: string): Hint {
  const tags = [...query.matchAll(/(?<!\w)@([\w?]+)/g)].map(([, tag]) => tag);
  return bySources[tags.sort().join() || 'pacient'] ?? NONE;
}

const TO_THE_ENTRY: Hint = [
  'Pre prechod do sekcie vyšetrenia/dekurzu stlačte <kbd>Alt</kbd> + <kbd>K</kbd>,<kbd>Alt</kbd> + <kbd>V</kbd>',
  null,
];
const IN_THE_ENTRY: Hint = [
  'Na výber akcie v dekurze stlačte <kbd>Ctrl</kbd> + <kbd>medzera</kbd>. Pre všetky možnosti stlač <kbd>Alt</kbd> + <kbd>Shift</kbd> + <kbd>n</kbd>',
  null,
];

/** The first that the focused element is, or lies in, tells the hint. */
const places: readonly (readonly [selector: string, hint: Hint | ((element: Element) => Hint)])[] = [
  ['input#telephone', ['Telefonné číslo píšte v tvare +421905123123', null]],
  ['input#rc', ['Rodné číslo píšte bez lomítka.', null]],
  ['.texts-dropdown input', ['Pre uloženie textu označte ho a stlačte <kbd>Ctrl</kbd> + <kbd>Alt</kbd> + <kbd>C</kbd>', null]],
  ['.editor-single [contenteditable]', (line) => detectSearchBarHint(line.textContent ?? '')],
  ['.current-entry :is(.editor-multi, .editor-multi *)', ['', 'editor']],
  ['.history .entry-header', ['záznam histórie', 'history']],
  // Whatever else is in the patient's card.
  [':is(.history-mode, .demographics-mode) :is(div, input)', TO_THE_ENTRY],
  ['.session-mode :is(div, input)', IN_THE_ENTRY],
  ['input', NONE],
  ['div', NONE],
];

/** Nothing for buttons and the like, which have no hint of their own. */
export function detectHint(element: Element): Hint | undefined {
  const hint = places.find(([selector]) => element.matches(selector))?.[1];
  return typeof hint === 'function' ? hint(element) : hint;
}

const byFocus: Readonly<Record<string, readonly ShownKey[]>> = {
  editor: [
    ['F1', 'Nový\nriadok', true],
    ['F2', 'Nová sekcia\nVyber z čisel.', true],
    ['F3', 'Vyber z\nhistorie', true],
    ['F4', 'Vlož\nvzor', true],
    ['F5', 'Tlač', true],
    ['F6', 'Uzavri', true],
    ['F7', 'Čakareň', true],
    ['F8', 'Kalendár', true],
    ['F9', 'Lab ako text\nHist. dekurz', true],
    ['F10', 'Odošli iba\npredpisy', true],
    ['F12', 'Zmazať\nsekciu', true],
  ],
  history: [
    ['Ctrl++', 'Otvor\nvšetky', true],
    ['Ctrl+-', 'Zavri\nvšetky', true],
    ['Ctrl+Enter', 'Edituj\notvorený', true],
    ['Alt+Enter', 'Edituj\nuzavretý', true],
    ['Ctrl+F', 'Vyhľadaj', true],
    ['F5', 'Tlač', true],
    ['F7', 'Čakareň', true],
    ['F8', 'Kalendár', true],
  ],
  'search@patient': [
    ['Alt+V', 'Verozi'],
    ['Alt+H', 'História'],
    ['Alt+R', 'Verozi a Hist.'],
    ['Alt+C', 'Do čakárne'],
    ['Alt+K', 'Do kalendára'],
  ],
  'search@liek': [
    ['Enter', 'Vyber'],
    ['Alt+A', 'Možnosti'],
    ['Alt+4', 'Generika'],
    ['Alt+Enter', 'Detail lieku'],
  ],
};
const inWaitingRoom: readonly ShownKey[] = [
  ['DvojKlik / Enter', 'Otvor\npacienta', true],
  ['PravýKlik', 'Možnosti'],
  ['Ctrl+Del', 'Zmazať\nz čakárne', true],
  ['Shift+Tab', 'Označ ako\nvybavené', true],
];
const inListSortedByHand: readonly ShownKey[] = [...inWaitingRoom, ['Ctrl+↑', 'Vybav\nskôr', true], ['Ctrl+↓', 'Vybav\nneskôr', true]];
const byRoute: Readonly<Record<string, readonly ShownKey[]>> = {
  calendar: [
    ['DvojKlik', 'Vlož objednanie'],
    ['PravýKlik', 'Možnosti'],
    ['Ctrl+Shift+K', '4 mesačný\nkalendár', true],
    ['F7', 'Čakareň', true],
  ],
  stack: inWaitingRoom,
  template: [
    ['F1', 'Nový\nriadok', true],
    ['F2', 'Nová sekcia\nVyber z čisel.', true],
    ['F7', 'Čakareň', true],
    ['Alt+Shift+A', 'Akcie', true],
  ],
};
const byMode: Readonly<Record<string, readonly ShownKey[]>> = {
  demographics: [
    ['F2', 'Možnosti', true],
    ['F7', 'Čakareň', true],
    ['Alt+K, Alt+R', 'História / Verozi'],
  ],
};
const noKeys: readonly ShownKey[] = [];

/** The keys of the focused place, else those of the page or of the patient card's mode. */
export function getKeysToShow(state: StoreState): readonly ShownKey[] {
  const { app, patient } = state;
  const route = app.currentRoute.name ?? '';
  const ofFocus = byFocus[app.currentFocus ?? ''];
  if (!ofFocus && route === 'stack' && selStackOrderById(state) === '') return inListSortedByHand;
  return ofFocus ?? byRoute[route] ?? (route === 'patient' ? byMode[patient.currentPatientMode ?? ''] : undefined) ?? noKeys;
}
