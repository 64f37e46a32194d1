import hotkeyMap, { type BindingName } from 'shared/hotkeyMap';

/** What a key does in the editor. */
export interface EditorHotkeyEntry {
  /** What the help and menus call it; the help leaves out what has none. */
  readonly caption?: string;
  /** The editor's command. Without one only the field under the caret acts. */
  readonly action?: string;
  /** Its keys, for those with a caption. */
  readonly comb?: string;
  readonly category?: string;
}

/** The editor's bindings with their captions and commands. */
const bindings = [
  ['sectionDropdown', 'Vložiť typ sekcie/Ukáž možnosti'],
  ['openCurrentValue', 'Ukáž detail aktuálnej možnosti'],
  ['addNewSection', 'Vlož nový riadok do dekurzu', 'addSectionAfter'],
  ['addNewSectionBefore', 'Pridaj novú sekciu pred aktuálnu sekciu', 'addSectionBefore'],
  ['addNewSectionToEnd', 'Pridaj novú sekciu na koniec', 'addSectionToEnd'],
  ['duplicateSection', 'Zduplikuj sekciu', 'duplicateSection'],
  ['duplicateLine', 'Zduplikuj textový riadok', 'duplicateLine'],
  ['delete', 'Vymaž celú sekciu', 'deleteSection'],
  ['moveSectionUp', 'Posuň sekciu smerom hore', 'moveSectionUp'],
  ['moveSectionDown', 'Posuň sekciu smerom dole', 'moveSectionDown'],
  ['next', 'Presuň sa do nasledujúceho poľa', 'moveToNextEditable'],
  ['previous', 'Presuň sa do predchádzajúceho poľa', 'moveToPreviousEditable'],
  ['nextSection', 'Presuň sa do nasledujúcej sekcii', 'moveToNextSection'],
  ['previousSection', 'Presuň sa do predchádzajúcej sekcii', 'moveToPreviousSection'],
  ['leaveEditor', 'Opusti úpravu textu vyšetrenia', 'leaveEditor'],
  ['copyNormal', 'Kopíruj ako html kód(zachová formátovanie)', 'copy'],
  ['copyPlain', 'Kopíruj ako čistý text', 'copyText'],
  ['cut', 'vystrihnúť', 'cut'],
  ['pasteNormal', 'Vlož ako html kód(zachová formátovanie)', 'paste'],
  ['pastePlain', 'Vlož ako čistý text', 'pasteText'],
  ['snippetDropdown', 'Vložiť dynamický text'],
  ['textsDropdown', 'Vložiť text'],
  ['textSelectionDropdown', 'Formát textu'],
  ['saveTextToRepo', 'Uložiť text'],
  ['undo', 'Vráť zmenu', 'undoChange'],
  ['redo', 'Urob zmenu znova', 'redoChange'],
  ['useTemplate', 'Použiť vzor', 'applyTemplate'],
  ['backToEditor', 'Späť do editora vyšetrenia'],
  ['collapseSection', 'Skryť sekciu', 'collapseSection'],
  ['uncollapseSection', 'Ukázať sekciu', 'uncollapseSection'],
  ['selectNextSection', 'Označiť nasledujúcu sekciu', 'selectNextSection'],
  ['selectPreviousSection', 'Označiť predchádzajúcu sekciu', 'selectPreviousSection'],
  ['selectGroupSections', 'Označiť sekcie v skupine', 'selectGroupSections'],
  ['lockField', 'Zamknúť pole'],
  ['toggleFieldError', 'Ukáž chybu'],
  ['toggleFieldInfo', 'Ukáž dodatočné informácie o poli'],
  ['toggleSectionInfo', 'Ukáž dodatočné informácie o sekcii'],
  ['searchSectionHistory', 'Vložiť sekciu z histórie', 'searchSectionHistory'],
  ['toggleContinueWithSectionMode', 'Pokračuj s danou sekciou', 'toggleContinueWithSectionMode'],
  ['editFieldExpr', 'Edituj vzorec poľa', 'editFieldExpr'],
  ['templateDropdown', 'Vložiť vzor', 'templateDropdown'],
  ['increaseSectionPriority', 'Zvýšiť prioritu sekcie', 'increaseSectionPriority'],
  ['decreaseSectionPriority', 'Znížiť prioritu sekcie', 'decreaseSectionPriority'],
  ['editSectionComment', 'Upraviť komentár sekcie', 'editSectionComment'],
  ['setSectionToMaskPanel', 'Otvoriť sekciu v historii', 'setSectionToMaskPanel'],
  ['contextMenu', 'zobraziť kontextové menu', 'showContextMenu'],
  ['disableMinorFieldHandling', '', 'disableMinorFieldHandling'],
  ['toggleCollapseSectionsMode', '', 'toggleCollapseSectionsMode'],
  ['recalcField', '', 'recalcField'],
  ['openActionDropdown', 'Zobraziť akcie, možnosti', 'openActionDropdown'],
] as const satisfies readonly (readonly [binding: BindingName, caption: string, command?: string])[];

export const captionOf = (binding: BindingName): string => bindings.find(([name]) => name === binding)?.[1] ?? '';

/**
 * Key combination → what it does: the one table of the editor's keys, for the editor, its menus and the help. Where two bindings
 * have the same keys, the later one gets them.
 */
export const multiEditHotkeyHelp: Record<string, EditorHotkeyEntry> = {};
for (const [binding, caption, action] of bindings as readonly (readonly [BindingName, string, string?])[]) {
  const comb = hotkeyMap[binding] as string;
  multiEditHotkeyHelp[comb] = { ...(caption && { caption, comb, category: 'Verozi editor' }), ...(action && { action }) };
}

/** Slips of the hand: deleting with Shift still held would cut or delete more than was meant. */
export const multiEditHotkeyIgnore: readonly string[] = [
  'shift+backspace',
  'ctrl+shift+backspace',
  'shift+del',
  'ctrl+shift+del',
  'meta+backspace',
];
