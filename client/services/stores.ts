import { initEditorHotkeyButtons } from '#libs/editor-hotkey-buttons';
import { eventAggregator } from '#libs/page-events';
import { tellOfUntitled } from '#libs/unsaved-templates';
import { initStack } from '#sagas/apis/stack';
import { fixTemplatesDb, initTemplates } from '#sagas/apis/template-replica';
import { templatesRepo } from '#sagas/apis/templates';
import { initTextsRepo } from '#sagas/apis/texts';

/** At the start, and whenever the templates have changed. */
function onReady(): void {
  eventAggregator.publish('templates-changed', undefined);
  templatesRepo
    .findAll(false, true)
    .then(initEditorHotkeyButtons)
    .catch((error: unknown) => console.error('the templates can not be read', error));
}

/** Opens what this computer keeps a copy of, once the user is known. */
export function openStores(): void {
  tellOfUntitled();
  initTemplates({ onReady }, { appStart: true }).catch((error: unknown) => console.error('initTemplates', error));
  void initTextsRepo();
  void initStack();
  // The support has a user call it who lacks a template.
  Object.assign(window, { veskManualSyncTemplates: () => fixTemplatesDb({ fixDb: false, dataSync: 'once' }) });
}
