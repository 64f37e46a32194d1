import { matchesKey } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { EditorMulti } from '#resources/editor/editor-multi.tsx';
import { entryAppData } from '#resources/entry/app-data';
import { DocumentView } from '#resources/entry/document-view';
import { buildReportingSections } from '#resources/entry/section-sets';
import { Hotkeys } from '#resources/hotkeys/hotkeys';
import { followReporting } from '#resources/models/follow-store';
import { sessionReportingDataModel as model } from '#resources/models/live';

// A template would bring what isn't reported.
const { templates: _templates, templateIndex: _index, ...appData } = entryAppData;

/** The accounting copy of the current entry in its editor. */
export class Reporting extends DocumentView {
  constructor() {
    // Files that go from the copy stay: the entry still has them.
    const editor = new EditorMulti({ appData, options: { sections: buildReportingSections() } });
    super('reporting', { editor, model, storeKey: () => model._storeSessionReportingId });
  }

  override attach(): AbortSignal {
    followReporting();
    const signal = super.attach();
    const giveUp = (event: KeyboardEvent) => {
      if (matchesKey(hotkeyMap.pagePacientHistoryKillSessionReporting, event)) Hotkeys.checkSpeedDial(event);
    };
    // The editor would take that key for a slip of the hand.
    this.editor.el.addEventListener('keydown', giveUp, { signal, capture: true });
    return signal;
  }

  signalPushModelToMD = (): void => void this.pushEditorToModel();

  catchUp = (): void => {
    followReporting();
    if (!this.editor.hasFocus()) this.pushEditorToModel();
  };
}
