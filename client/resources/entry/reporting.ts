import { matchesKey } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { eventAggregator } from '#libs/page-events';
import { setVmRef, unsetVmRef, type ViewModel } from '#libs/view-models';
import { EditorMulti } from '#resources/editor/editor-multi.tsx';
import { entryAppData } from '#resources/entry/app-data';
import { buildReportingSections } from '#resources/entry/section-sets';
import { ShownDocument } from '#resources/entry/shown-document';
import { Hotkeys } from '#resources/hotkeys/hotkeys';
import { followReporting } from '#resources/models/follow-store';
import { sessionReportingDataModel as model } from '#resources/models/live';
import { dialogActive } from '#services/dialogs';

// A template would bring what isn't reported.
const { templates: _templates, templateIndex: _index, ...appData } = entryAppData;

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

/** The accounting copy of the current entry in its editor. */
export class Reporting implements ViewModel {
  /** Files that go from the copy stay: the entry still has them. */
  readonly editor = new EditorMulti({ appData, options: { sections: buildReportingSections() } });
  readonly #document = new ShownDocument({ editor: this.editor, model, storeKey: () => model._storeSessionReportingId });
  #leaving = new AbortController();

  /** The editor has its place on the page. */
  attach(): void {
    this.#leaving = new AbortController();
    const { signal } = this.#leaving;
    const until = (end: () => void) => signal.addEventListener('abort', end);
    setVmRef('reporting', { viewModel: this });
    until(() => unsetVmRef('reporting'));
    const push = () => this.signalPushModelToMD();
    for (const change of changes) this.editor.el.addEventListener(change, push, { signal });
    this.#document.keepWriting(push, signal);
    const giveUp = (event: KeyboardEvent) => {
      if (matchesKey(hotkeyMap.pagePacientHistoryKillSessionReporting, event)) Hotkeys.checkSpeedDial(event);
    };
    // The editor would take that key for a slip of the hand.
    this.editor.el.addEventListener('keydown', giveUp, { signal, capture: true });
    followReporting();
    this.#document.follow(true);
    until(model.subscribe(() => this.#document.follow()));
    until(eventAggregator.subscribe('EVENT_SEARCH_BLUR', this.focusEditor));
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

  signalPushModelToMD = (): void => void this.pushEditorToModel();

  /** After a freeze: what the store got meanwhile comes in, and what was written is taken up. */
  arm = (up: boolean): void => {
    if (!up || model.isFrozen()) return;
    followReporting();
    if (!this.editor.hasFocus()) this.pushEditorToModel();
  };

  focusEditor = (): void => {
    setTimeout(() => {
      if (this.isOnPage() && !this.editor.hasFocus() && !dialogActive()) this.editor.focus();
    });
  };
}
