import { isTempSessionId } from 'shared/cleverData';
import { isOngoing } from 'shared/dates';
import type { Score } from 'shared/score-calculator';
import { createCbGotoPatient } from '#libs/callback-repo';
import { isStillOpen } from '#libs/place';
import { globalState } from '#libs/store';
import { keepTyping, leadOn } from '#libs/type-ahead';
import { selPreferredPatientSessionMode } from '#reducers/current-user';
import {
  selCurrentPatientId,
  selCurrentPatientSession,
  selCurrentPatientSessionId,
  selCurrentPatientSummary,
  selSeesSessionEditor,
} from '#reducers/patient';

/** Puts a template into today's entry; the variables lie over its own. */
export const createCbAppendVzorToDekurz =
  (templateId: string, variables: Readonly<Record<string, unknown>> = {}): (() => Promise<void>) =>
  async () => {
    const patientId = selCurrentPatientId(globalState());
    const reading = import('#sagas/apis/templates').then(({ templatesRepo }) => templatesRepo.getById(templateId));
    const giveUp = keepTyping(reading.then(() => new Promise(() => {}))); // the entry is opened then
    const template = await reading;
    if (!isStillOpen({ patientId })) return giveUp();
    leadOn();
    const state = globalState();
    const summary = selCurrentPatientSummary(state);
    const known = summary && {
      td: (summary.td ?? []).map(({ id }) => ({ id })),
      skore: (summary.score as Score | undefined)?.score ?? null,
    };
    const isCurrent = isOngoing(selCurrentPatientSession(state)?.time);
    const entry = selSeesSessionEditor(state) ? selCurrentPatientSessionId(state) : null;
    createCbGotoPatient(null, selPreferredPatientSessionMode(state), isTempSessionId(entry) ? null : entry, {
      forcePrepareNewSession: !isCurrent,
      applyDekurz: { template: { ...template, vars: { ...template.vars, ...variables, ...known } } },
    })();
  };
