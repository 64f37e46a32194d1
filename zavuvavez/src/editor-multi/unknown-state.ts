import { receptStatuses } from 'shared/cs/entries';
import { Dropdown } from '../dropdown.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';

/**
 * A prescription of which nobody knows whether it was sent. The doctor says that it wasn't, or types the barcode that it got.
 */
export function openUnknownStateMenu(editor: EditorMultiCtl, icon: Element, section: HTMLElement): void {
  const set = (values: Readonly<Record<string, string | number>>) => {
    const type = editor.typeOf(section);
    // While a dialog asked, another entry may have been opened.
    if (!type || !editor.elEdit.contains(section)) return;
    for (const field of type.fields) {
      const value = values[field.name];
      if (value !== undefined) field._withNode(field._elementIn(section), () => field.setValue(String(value)));
    }
  };
  const { prompt } = editor.injected;
  const askForBarcode = async () => {
    const answer = await prompt?.({ body: 'Zadajte čiarový kód', lineLabel: 'Kód' });
    if (!answer || !editor.elEdit.contains(section)) return;
    editor.focusSection(section);
    const barcode = (answer.output as { data?: { value?: string } } | null | undefined)?.data?.value?.trim();
    if (!answer.wasCancelled && barcode) set({ status: receptStatuses.sentSuccess.val, barcode, error_zp: '' });
  };
  const menu = new Dropdown<() => unknown>({
    name: 'unknownRecept',
    closeOnEsc: true,
    closeOnOutsideClick: true,
    advancedPositionCalculation: true,
    items: [
      { key: 'nastaviť ako neodoslané', value: () => set({ status: receptStatuses.notSent.val, barcode: '', error_zp: '' }) },
      { key: 'manuálne zadať čiarový kód', value: askForBarcode },
    ],
    onOpen: () => editor.takeDropdown(menu),
    onClose: () => {
      editor._dropdownOpened = false;
    },
    onSelect: (run) => {
      menu.close();
      run();
    },
  });
  menu.open(icon);
}
