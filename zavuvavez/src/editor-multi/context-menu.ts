import hotkeyMap from 'shared/hotkeyMap';
import { keyEventOf } from 'shared/keys';
import { startOf } from '../editable.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import type { Field } from '../field.ts';
import { captionOf, multiEditHotkeyHelp } from './bindings.ts';
import { findField, followCaret, selectPlaces } from './context.ts';
import { editablesOf, fieldElements, isField, sectionOf, selectedField } from './entry-dom.ts';
import { collapseSection, getSelectedSections, uncollapseSection } from './operations.ts';
import type { MenuItem } from './services.ts';

/** Offers what can be done with the field or section at the pointer, or with the field under the caret. */
export function showContextMenu(editor: EditorMultiCtl, event: MouseEvent | KeyboardEvent, field?: Field): boolean {
  const { contextMenu: menu } = editor.injected;
  const { disableInsertSection, disableRemoveSection } = editor.options;
  if (!menu || (disableInsertSection && disableRemoveSection)) return false;
  event.preventDefault();
  event.stopPropagation();
  const target = field?.node ?? targetAt(event.target as Element);
  const section = sectionOf(target);
  const owner = isField(target) ? findField(editor, target) : section && editor.typeOf(section);
  if (!target || !section || !owner) return true;
  takeCaretTo(editor, target, section);

  const items = owner
    .getContextMenu(target)
    .flatMap((entry): MenuItem | readonly MenuItem[] => (typeof entry === 'string' ? itemFor(editor, entry, section) : entry));
  const { left, bottom } = target.getBoundingClientRect();
  const position = event instanceof MouseEvent ? { left: event.clientX, top: event.clientY } : { left, top: bottom };
  const { dropdown } = menu;
  menu.open(items, position, {
    onOpen: () => dropdown && editor.takeDropdown(dropdown),
    onClose: () => {
      if (editor._dropdownOpened === dropdown) editor._dropdownOpened = false;
    },
  });
  return true;
}

/** A label stands for its section or field. */
function targetAt(element: Element): HTMLElement | undefined {
  const place = element.closest<HTMLElement>('label, div[data-name]') ?? undefined;
  const section = sectionOf(place);
  if (place?.localName !== 'label') return place;
  if (place.classList.contains('section-label')) return section;
  return section && fieldElements(section).find(({ dataset }) => dataset.name === place.dataset.for);
}

/** The commands work where the caret is. What is selected there stays selected. */
function takeCaretTo(editor: EditorMultiCtl, target: HTMLElement, section: HTMLElement): void {
  const selection = getSelection();
  // The click itself has put the caret into the label, where it can't stay: moving on later, it would close the menu.
  const isInLabel = selection?.isCollapsed && !selectedField();
  const isSelected = isField(target)
    ? target.contains(selection?.anchorNode ?? null)
    : !isInLabel && getSelectedSections(editor).includes(section);
  const field = isField(target) ? target : editablesOf(section)[0];
  if (!isSelected && field && getSelectedSections(editor).length < 2) selectPlaces(editor, startOf(field));
  followCaret(editor, { quietly: true });
}

/** Choosing a command does what its keys do. */
function itemFor(editor: EditorMultiCtl, keys: string, section: HTMLElement): MenuItem | readonly MenuItem[] {
  // The keys of these two change the priority.
  if (keys === hotkeyMap.collapseSection) return { label: captionOf('collapseSection'), callback: () => collapseSection(editor, section) };
  if (keys === hotkeyMap.uncollapseSection) {
    return { label: captionOf('uncollapseSection'), callback: () => uncollapseSection(editor, section) };
  }
  const label = multiEditHotkeyHelp[keys]?.caption;
  const press = { ...keyEventOf(keys), bubbles: true, cancelable: true };
  const callback = () => editor.elEdit.dispatchEvent(new KeyboardEvent('keydown', press));
  return label ? { label, keyShortcut: keys, callback } : [];
}
