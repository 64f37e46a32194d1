import hotkeyMap, { type BindingName } from '#configs/hotkeyMap';
import { automationStart, automationStop } from '#libs/automation-helper';
import * as devTools from '#libs/dev-tools';
import { dispatch, globalState } from '#libs/store';
import { flushEditors } from '#libs/view-models';
import { qvDispatchUiMessage } from '#libs/window-functions';
import { onlyForAdmin } from '#reducers/current-user';
import { sagaUzavierkaRemoteDialog } from '#reducers/month';
import {
  sagaDevFixHrs,
  sagaPatientInfoRefresh,
  selCurrentPatientId,
  serReloadPatientIfExists,
  serUnsetCurrentSession,
} from '#reducers/patient';
import type { HotkeyAction } from '#resources/hotkeys/hotkeys';

const isAdmin = () => onlyForAdmin();

function automate(): void {
  qvDispatchUiMessage('automation run');
  void automationStart('lov-cycle');
}

function reloadPatient(): void {
  flushEditors();
  const patientId = selCurrentPatientId(globalState());
  if (patientId) dispatch(serReloadPatientIfExists({ patientId }));
}

type DevAction = Omit<HotkeyAction, 'comb'>;

const actions: { readonly [binding in BindingName]?: DevAction } = {
  devBuildPatientInfo: { isEnabled: isAdmin, exec: () => dispatch(sagaPatientInfoRefresh({ force: true })) },
  devTest: { caption: 'devTest', exec: () => dispatch(sagaUzavierkaRemoteDialog({ obdobie: '2020/01' })) },
  devFixHrs: { exec: () => dispatch(sagaDevFixHrs()) },
  devAutomation: { caption: 'automation', exec: automate },
  devReloadPage: { caption: 'reload page', exec: () => location.reload() },
  devAutomationStop: { caption: 'automation: create', isEnabled: isAdmin, exec: automationStop },
  devAutomation1: { caption: 'automation: create', isEnabled: isAdmin, exec: automate },
  devAutomation2: { caption: 'automation: edit fa', exec: () => dispatch(serUnsetCurrentSession()) },
  devLogTimeSummary: { caption: 'Log Time Summary', exec: devTools.printLogTimeSummary },
  devLogTimeReset: { caption: 'Reset Log Time Summary', exec: () => devTools.logTimeReset(true) },
  reloadPatientFull: { caption: 'devReloadPatientFull', exec: reloadPatient },
};

/** Adds the developers' keys to the table, and what they call by name to the console's `x`. */
export function addDevActions(table: Record<string, HotkeyAction>): void {
  for (const [name, action] of Object.entries(actions) as [BindingName, DevAction][])
    table[name] = { ...action, ...(action.caption && { category: 'Dev' }), comb: hotkeyMap[name] as string };
  const page = globalThis as { x?: object };
  page.x = { ...page.x, ...devTools, automationStart, automationStop };
}
