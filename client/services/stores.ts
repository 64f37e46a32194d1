import { initStack } from '#sagas/apis/stack';
import { fixTemplatesDb, initTemplates } from '#sagas/apis/templates';
import { initTextsRepo } from '#sagas/apis/texts';

/** Opens what this computer keeps a copy of, once the user is known. */
export function openStores(): void {
  initTemplates({}, { appStart: true }).catch((error: unknown) => console.error('initTemplates', error));
  void initTextsRepo();
  void initStack();
  // The support has a user call it who lacks a template.
  Object.assign(window, { veskManualSyncTemplates: () => fixTemplatesDb({ fixDb: false, dataSync: 'once' }) });
}
