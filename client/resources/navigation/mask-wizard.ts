import { createCbNavigateTo } from '#libs/callback-repo';
import { maskOfSwitches, maskSections, switchesOfContent, switchesOfMask } from '#libs/history-masks';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { showMaskPanel } from '#reducers/app';
import { selCurrentUserSectionShortcutMap } from '#reducers/current-user';
import { redDetailChangeMask, selHistoryMask } from '#reducers/detail';
import { selCurrentPatientId, selSeesHistory } from '#reducers/patient';
import { endCharacter, sagaSearchEmit } from '#reducers/search';
import { restoreMask } from '#resources/navigation/kept-mask';
import { navigateBack } from '#services/router';
import { SectionsEditor, type SectionsForm } from '#services/sections-editor';

const load = () =>
  dispatch(sagaSearchEmit({ query: `@maska${endCharacter}`, context: 'mask-panel-load', isOpen: true, focusEditor: true, follow: false }));

/** The mask of the history on a page with switches for every section. */
export async function openMaskWizard(): Promise<void> {
  restoreMask();
  const state = globalState();
  const isAtHistory = selSeesHistory(state);
  const shortcuts = selCurrentUserSectionShortcutMap(state);
  const sections = maskSections((code) => shortcuts[code] ?? code);
  let form: SectionsForm | undefined;
  let before = selHistoryMask(state);
  const stop = eventAggregator.subscribe('section_editor_set_value', ({ content, title }) => {
    before = {};
    form?.setValue(switchesOfContent(content, sections), title);
  });
  const { wasCancelled, wasNavigatedAway, output } = await SectionsEditor.ask({
    title: 'Maska sekcií',
    sections,
    value: switchesOfMask(before, sections),
    disableInsertSection: true,
    disableRemoveSection: true,
    disableMoveSection: true,
    actions: [{ id: 'load', label: 'Načítať', icon: 'file_download', run: load }],
    onAttached: (shown) => {
      form = shown;
    },
  });
  stop();
  if (!wasCancelled && output) {
    dispatch(showMaskPanel(true));
    dispatch(redDetailChangeMask(maskOfSwitches(output, before)));
    if (!isAtHistory && selCurrentPatientId(globalState())) return createCbNavigateTo('patient', { mode: 'history' })();
  }
  if (!wasNavigatedAway) navigateBack();
}
