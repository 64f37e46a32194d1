import { htmlToLines, textToHtml } from '../clean-html.ts';
import { Field, type FieldInput, OPEN_ON_HOTKEY } from '../field.ts';
import { askHost, sectionDataOf, takeAnswer } from './ask-host.ts';

export interface LabRequestResult {
  readonly state: { readonly wasPrinted?: boolean; readonly barcodeMissing?: boolean };
  /** The whole request, encoded. */
  readonly string: string;
  readonly object: { readonly poziadavky?: readonly { readonly nclpKod: string }[]; readonly textLekara?: string | null };
}

/**
 * What the comment of a request asks for. A copy, as from a template, has no more: whose request it was and from which samples stays
 * with the first one.
 */
export function requestInComment(comment: string): { poziadavky: { nclpKod: string }[]; textLekara: string } | undefined {
  const [codes = '', ...text] = htmlToLines(comment).trim().split('\n');
  if (!/^\d+(?:,\d+)*$/.test(codes.trim())) return undefined;
  return {
    poziadavky: codes
      .trim()
      .split(',')
      .map((nclpKod) => ({ nclpKod })),
    textLekara: text.join('\n').trim(),
  };
}

interface Identity {
  readonly info?: { readonly config?: { readonly labRequestEnabled?: unknown } };
}

/** A laboratory request, put together in its own page. Fields `labData` and `comment` of the section take what it says. */
export class FieldLabRequest extends Field {
  constructor(name?: string, title?: string, help?: string, type?: string) {
    super(name, title, help, type);
    this.setAutoOpen(OPEN_ON_HOTKEY).openEditorOnDblClick(true);
  }

  override _isCustomEditorEnabled(): boolean {
    const identity = this.getAppData('currentUserIdentity')() as Identity | null | undefined;
    return Boolean(identity?.info?.config?.labRequestEnabled);
  }

  override toHtml(): string {
    this._disableCustomEditor = !this._isCustomEditorEnabled();
    return super.toHtml();
  }

  override _openCustomEditor(): void {
    if (this._isCustomEditorEnabled()) askHost(this, 'open-lab-request-editor', { field: this, sectionData: sectionDataOf(this) });
  }

  override editorSubmitted(result: LabRequestResult | false | undefined): void {
    takeAnswer(this, (node) => {
      const section = this.editor?.getParentSection(node);
      if (result && section) this._take(result, section);
      this.editor?.focusEditable(node);
    });
  }

  private _take({ state, string, object }: LabRequestResult, section: HTMLElement): void {
    const codes = (object.poziadavky ?? []).map(({ nclpKod }) => nclpKod).join(',');
    const comment = textToHtml([...(codes ? [codes, ''] : []), ...(object.textLekara ? [object.textLekara] : [])].join('\n'));
    if (state.wasPrinted) this.parent?.setProp('wasPrinted', true, section);
    this.parent?.setProp('barcodeMissing', state.barcodeMissing === true, section);
    this._setSibling('labData', string, section);
    this._setSibling('comment', comment, section)?.classList.add('readonly');
    this.parent?.setProp('hasLabData', comment !== '', section);
  }

  private _setSibling(name: string, value: FieldInput, section: HTMLElement): HTMLElement | undefined {
    const field = this.parent?.fields.find((each) => each.name === name);
    const element = field?._elementIn(section);
    field?._withNode(element, () => field.setValue(value));
    return element;
  }
}
