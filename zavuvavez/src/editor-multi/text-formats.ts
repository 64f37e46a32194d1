import hotkeyMap, { type BindingName } from 'shared/hotkeyMap';
import { matchesKey, pressKind } from 'shared/keys';
import { Dropdown, type DropdownItem } from '../dropdown.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import { writeAttribute } from '../write-html.ts';
import { requestPaste } from './clipboard.ts';
import { isField } from './entry-dom.ts';

type Operation = (editor: EditorMultiCtl) => unknown;

const FORMATS = [
  ['format_bold', 'Tučné písmo, bold', 'bold'],
  ['format_italic', 'Šikmé písmo, kurzíva, italic', 'italic'],
  ['format_underline', 'Podčiarknuté písmo, underline', 'underline'],
] as const;

const COLOURS = [
  ['#17a318', 'Zelená farba'],
  ['#3234d3', 'Modrá farba'],
  ['#db6418', 'Oranžová farba'],
  ['#ff1744', 'Červená farba'],
  ['rgba(0, 0, 0, 0.87)', 'Čierna farba'],
] as const;

const CLIPBOARD: readonly (readonly [icon: string, binding: BindingName, operation: Operation])[] = [
  ['content_copy', 'copyNormal', () => document.execCommand('copy')],
  [
    'copy_all',
    'copyPlain',
    (editor) => {
      editor.copiesText = true;
      document.execCommand('copy');
    },
  ],
  ['content_cut', 'cut', () => document.execCommand('cut')],
  ['content_paste', 'pasteNormal', (editor) => requestPaste(editor)],
  ['content_paste_go', 'pastePlain', (editor) => requestPaste(editor, true)],
];

/** The colour becomes a style, which the text keeps; other formats stay elements. */
function colour(value: string): void {
  document.execCommand('styleWithCSS', false, 'true');
  document.execCommand('foreColor', false, value);
  document.execCommand('styleWithCSS', false, 'false');
}

const itemOf = (icon: string, title: string, value: Operation, style = ''): DropdownItem<Operation> => ({
  key: `<i class="material-icons"${writeAttribute('title', title)}${style && writeAttribute('style', style)}>${icon}</i>`,
  value,
  options: { html: true },
});

/** The bar over a selected text: formats, colours and the clipboard. The selection stays where it is meanwhile. */
export class TextFormatList extends Dropdown<Operation> {
  private readonly editor: EditorMultiCtl;

  constructor(editor: EditorMultiCtl) {
    super({
      name: 'text-selection',
      cssClass: 'editor-text-format',
      closeOnEsc: true,
      closeOnOutsideClick: true,
      advancedPositionCalculation: true,
      reopen: true,
      dropup: true,
    });
    this.editor = editor;
    this.onOpen = () => editor.takeDropdown(this);
    this.onClose = () => {
      if (editor._dropdownOpened === this) editor._dropdownOpened = false;
    };
    // Whoever types or moves on has no use for it any more.
    this.keyHandler = (event) => {
      const isForList = ['↑', '↓', 'enter', 'esc'].some((key) => matchesKey(key, event));
      if (isForList || pressKind(event) === 'modifier') return false;
      this.close();
      return true;
    };
    this.onSelect = (run) => {
      editor.undoManager.expectChange();
      run(editor);
      getSelection()?.collapseToEnd();
      this.close();
      editor.undoManager.record();
    };
  }

  offer(): void {
    const { editor } = this;
    const field = editor.getContext();
    if (!isField(field)) return;
    const hotkeys = editor.getHotkeys();
    const captionOf = (binding: BindingName) => hotkeys[hotkeyMap[binding] as string]?.caption ?? '';
    this.setItems([
      ...FORMATS.map(([icon, title, command]) => itemOf(icon, title, () => document.execCommand(command))),
      ...COLOURS.map(([value, title]) => itemOf('format_color_text', title, () => colour(value), `color:${value}`)),
      ...CLIPBOARD.map(([icon, binding, run]) => itemOf(icon, captionOf(binding), run)),
    ]);
    const { left, top, bottom } = field.getBoundingClientRect();
    const view = editor.scrollContainer.parentElement?.getBoundingClientRect();
    const above = Math.max(top, view?.top ?? 0) - 50;
    this.open(field, { left: left + scrollX, top: (above < 0 ? bottom + 5 : above) + scrollY });
  }
}
