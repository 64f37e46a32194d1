import { escapeHtml } from 'shared/escape-html';
import { withoutSecrets } from 'shared/without-secrets';
import { dispatch, globalState } from '#libs/store';
import { getHistoryFocusedSession } from '#libs/view-models';
import { selCurrentUser } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { selCurrentPatientId, selCurrentPatientSession, selSession } from '#reducers/patient';
import { mdSafeNet } from '#sagas/apis/api-helpers';
import { veskAcl } from '#services/ability';

/** What the support switches on while it looks for a fault. It holds until the page is loaded anew. */
export const debugOpts = { chips: false, search: false, safeNet: false, searchCounter: 0 };

/** Sends a record to the developers' collector whose address stands in the local storage. */
function collectLog(record: Readonly<Record<string, unknown>>): void {
  const collector = localStorage.getItem('logOutside');
  if (!collector) return;
  let body: string;
  try {
    body = JSON.stringify({ _ts: Date.now(), ...record });
  } catch {
    body = JSON.stringify({ circularJson: { keys: Object.keys(record) } });
  }
  const headers = { 'content-type': 'application/json', accept: 'application/json' };
  const send = () =>
    fetch(collector, { method: 'POST', body, headers, cache: 'no-store', referrerPolicy: 'no-referrer', credentials: 'include' });
  setTimeout(() => send().catch(() => console.info(record)));
}

/** Keeps a record of what the page does in the server's journal, while that is switched on. Nobody waits for it. */
export function logOutside(record: Readonly<Record<string, unknown>>): void {
  if (import.meta.env.DEV) collectLog(record);
  if (!debugOpts.safeNet) return;
  const names = Object.keys(record).filter((name) => !name.startsWith('_'));
  mdSafeNet('log-ui', withoutSecrets(record), names.sort().at(-1) ?? '').catch((error) => console.error('not in the journal', error));
}

/** Tells how long a search waits for further letters, or that it begins, while that is switched on. */
export function traceSearch(query: string, wait = 0, gaps: readonly number[] = []): void {
  if (!debugOpts.search) return;
  const { searchCounter } = debugOpts;
  const what = wait ? `DEBOUNCE for ${wait} on "${query}" (gaps: ${gaps.join()})` : `FETCH "${query}"`;
  const id = `search-debounce-${searchCounter}-${Number(wait > 0)}`;
  dispatch(redAddUiMessage({ id, text: escapeHtml(`search#${searchCounter} :: ${what}`), tiny: true }));
  if (!wait) debugOpts.searchCounter += 1;
}

/** HTML: what the user may do with the entry that is focused in the history, with the current one, and with one of his own. */
export function aclTestTable(): string {
  const state = globalState();
  const user = selCurrentUser(state);
  const subjects = {
    focusedSession: selSession(state, selCurrentPatientId(state), getHistoryFocusedSession()),
    currentSession: selCurrentPatientSession(state),
    sample: { loopbackModel: 'hr', ownerId: user.ci },
  };
  const answer = (action: 'create' | 'edit' | 'delete', subject: object) => {
    try {
      return String(veskAcl(action, subject, user));
    } catch (error) {
      return `ERROR::${(error as Error).message}`;
    }
  };
  return Object.entries(subjects)
    .map(([name, subject = {}]) => {
      const { ownerId, time, summary, state: marks } = subject as Readonly<Record<string, unknown>>;
      const can = (['create', 'edit', 'delete'] as const).map((action) => `can ${action}?\t ${answer(action, subject)}`);
      return `<pre>${escapeHtml([`${name}: ${JSON.stringify({ ownerId, time, summary, state: marks })}`, ...can].join('\n'))}</pre>`;
    })
    .join('');
}
