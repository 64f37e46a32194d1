import { eventAggregator } from '#libs/page-events';
import { setVmRef, unsetVmRef, type ViewModel, type VmName } from '#libs/view-models';
import type { EditorMulti } from '#resources/editor/editor-multi.tsx';
import { type Shown, ShownDocument } from '#resources/entry/shown-document';
import { dialogActive } from '#services/dialogs';

/** What the editor tells when something has changed. */
const changes = [
  'blur',
  'multi-editor:section-inserted',
  'multi-editor:section-moved',
  'multi-editor:section-changed',
  'multi-editor:section-changed-bulk',
  'multi-editor:section-removed',
  'multi-editor:section-removed-bulk',
];

/** A document in its editor, of which nobody but its model wants to know what changes. */
export abstract class DocumentView implements ViewModel {
  readonly editor: EditorMulti;
  readonly #name: VmName;
  readonly #shown: Shown;
  readonly #document: ShownDocument;
  #leaving = new AbortController();

  constructor(name: VmName, shown: Shown) {
    this.#name = name;
    this.#shown = shown;
    this.#document = new ShownDocument(shown);
    this.editor = shown.editor;
  }

  /** The editor has its place on the page. The answer is aborted when it leaves. */
  attach(): AbortSignal {
    this.#leaving = new AbortController();
    const { signal } = this.#leaving;
    const push = () => void this.pushEditorToModel();
    setVmRef(this.#name, { viewModel: this });
    for (const change of changes) this.editor.el.addEventListener(change, push, { signal });
    this.#document.keepWriting(push, signal);
    this.#document.follow(true);
    const ends = [
      () => unsetVmRef(this.#name),
      this.#shown.model.subscribe(() => this.#document.follow()),
      eventAggregator.subscribe('EVENT_SEARCH_BLUR', this.focusEditor),
    ];
    for (const end of ends) signal.addEventListener('abort', end);
    return signal;
  }

  /** Right before the editor leaves the page. */
  detach(): void {
    this.editor.blur(); // the field under the caret takes its value
    this.pushEditorToModel();
    this.#leaving.abort();
    this.#document.forget();
  }

  isOnPage = (): boolean => this.editor.isEditorOnPage();

  settled = (): Promise<void> | undefined => this.editor.settled();

  pushEditorToModel = (): boolean => this.#document.push();

  focusEditor = (): void => {
    setTimeout(() => {
      if (this.isOnPage() && !this.editor.hasFocus() && !dialogActive()) this.editor.focus();
    });
  };
}
