import { dekurzToJSON } from 'zavuvavez/data';
import { firstIdOf } from '#libs/record-ids';
import { dispatch, globalState } from '#libs/store';
import { serStoreProcessChanges } from '#reducers/store-changes';
import type { EditorMulti } from '#resources/editor/editor-multi.tsx';
import { isUnanswered } from '#sagas/apis/md-post';
import { dialogActive } from '#services/dialogs';

/** Milliseconds of writing after which what stands in the field counts, though it has not been left: a computer can fail. */
const KEPT_AFTER = 3000;

/** What is stored of the document. Marks of the caret don't count, nor does the line break that holds a place for it. */
const storedForm = (html: string | null): string => JSON.stringify(dekurzToJSON(html ?? '')).replaceAll('<br>"', '"');

/** The live model of an entry or of an accounting copy. */
interface DocumentModel {
  readonly values: { readonly content: string | null };
  isFrozen(): boolean;
  edit(field: 'content', value: string): void;
  subscribe(listener: () => void): () => void;
}

export interface Shown {
  readonly editor: EditorMulti;
  readonly model: DocumentModel;
  /** Store key of the record in the model. */
  readonly storeKey: () => string | null | undefined;
  /** Right before the editor looks whether it has to load the model's content. */
  readonly prepare?: () => void;
  /** Right before it does; `isOther` tells that another record comes. */
  readonly willLoad?: (isOther: boolean) => void;
}

/** The document in an editor. Editor and live model follow each other: what one of them gets, the other has soon. */
export class ShownDocument {
  readonly #view: Shown;
  /** The record in the editor, by the first id that it had: the server's comes while it is being written. */
  #record: string | null = null;
  /** The model's content as the editor knows it, and what would be stored of it when nobody has written in it. */
  #content: string | null = null;
  #unwritten = '';
  #isLoading = false;
  #hasMoved = false;
  /** Something was typed into the field that has the caret. */
  #isTyped = false;

  constructor(view: Shown) {
    this.#view = view;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  /**
   * The editor shows another record, or one that somebody else has changed. Its own words don't come back to it. What it tells
   * while it loads is no one's writing, and the model may already be further when it is done.
   */
  follow(isFirst = false): void {
    this.#hasMoved = true;
    if (this.#isLoading) return;
    this.#isLoading = true;
    try {
      for (let first = isFirst; this.#hasMoved; first = false) {
        this.#hasMoved = false;
        this.#load(first);
      }
    } finally {
      this.#isLoading = false;
    }
  }

  #load(isFirst: boolean): void {
    const { editor, model, storeKey, prepare, willLoad } = this.#view;
    const { content } = model.values;
    const key = storeKey();
    const record = key ? firstIdOf(key) : null;
    prepare?.();
    const isOther = isFirst || record !== this.#record;
    if (!isOther && content === this.#content) return;
    this.#record = record;
    this.#content = content;
    willLoad?.(isOther);
    editor.setValue(content ?? '', record, isOther ? record !== null && !dialogActive() : editor.hasFocus());
    this.#unwritten = storedForm(editor.getValue());
  }

  /** Whether the editor shows the very record that the model holds, and may write into it. */
  isInModel(): boolean {
    const { editor, model, storeKey } = this.#view;
    const key = storeKey();
    return Boolean(key) && !this.#isLoading && editor.isEditorOnPage() && !model.isFrozen() && firstIdOf(key ?? '') === this.#record;
  }

  /** Answers whether the editor's value is news: nobody has to have written in it for the editor to be left. */
  notes(value: string): boolean {
    const stored = storedForm(value);
    if (stored === this.#unwritten) return false;
    this.#unwritten = stored;
    return true;
  }

  toModel(value: string): void {
    this.#content = value;
    this.#view.model.edit('content', value);
  }

  /** Brings what was written to the model; only what was loaded of this very record. False when the editor can't be read. */
  push(): boolean {
    if (!this.isInModel()) return true;
    try {
      const value = this.#view.editor.getValue() ?? '';
      if (this.notes(value)) this.toModel(value);
      return true;
    } catch (error) {
      console.error('the editor can not be read', error);
      return false;
    }
  }

  /** Half a code, a date or a dosage is none yet; half a sentence is better than none. */
  isHalfTyped(): boolean {
    return this.#isTyped && !document.activeElement?.matches('.FieldHtml');
  }

  /** What is written counts as soon as its field is left, and in a long text every few seconds; `push` brings it to the model. */
  keepWriting(push: () => void, signal: AbortSignal): void {
    const { el } = this.#view.editor;
    let isWaiting = false;
    // Between two letters there is time for it; a long entry takes longer than a letter may wait.
    const keepSoon = (isSaved = false) =>
      requestIdleCallback(
        () => {
          if (this.isHalfTyped() || signal.aborted) return;
          push();
          // Sooner than after a pause. Behind a save without an answer, more of them would only hold up the queue.
          if (isSaved && !Object.keys(globalState().reduxStoreChanges).some(isUnanswered)) dispatch(serStoreProcessChanges());
        },
        { timeout: 1000 },
      );
    el.addEventListener(
      'input',
      () => {
        this.#isTyped = true;
        if (isWaiting) return;
        isWaiting = true;
        setTimeout(() => {
          isWaiting = false;
          keepSoon(true);
        }, KEPT_AFTER);
      },
      { signal },
    );
    el.addEventListener(
      'focusin',
      () => {
        this.#isTyped = false;
        if (!this.#isLoading) keepSoon();
      },
      { signal },
    );
  }

  /** The editor leaves the page. */
  forget(): void {
    this.#record = this.#content = null;
  }
}
