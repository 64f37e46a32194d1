import { createStore, type Store } from './store.ts';

export type LocalServerState = 'progress' | 'success' | 'stopped' | 'error';

/** How the start of the data server on this computer goes, with its log: HTML lines, the newest first. */
export interface LocalServer {
  readonly state?: LocalServerState;
  readonly log: readonly string[];
}

const SIGNS: readonly (readonly [LocalServerState, readonly string[]])[] = [
  ['stopped', ['lokálny server je naštartovaný, ale skončil']],
  ['success', ['lokálny server je naštartovaný', 'dátový server už bol spustený samostatne']],
  ['error', ['!!! nastala chyba, pozrite log']],
];

/** The first sign that any line shows decides, whatever the order of the lines. */
export function parseLocalServerLog(lines: readonly string[]): LocalServerState {
  const shown = SIGNS.find(([, texts]) => texts.some((text) => lines.some((line) => line.includes(text))));
  return shown?.[0] ?? 'progress';
}

declare global {
  interface Window {
    /** Lets whatever embeds the page in a plain browser tell the state; anything false hides it. */
    localServerStatus?: (state: LocalServerState | false | undefined) => void;
  }
}

/** Follows the start of the local server, also of one that has failed before the page came. Without a log the host started none. */
export function watchLocalServer(): Store<LocalServer> {
  const local = createStore<LocalServer>({ log: [] });
  const { host } = globalThis;
  if (!host) {
    window.localServerStatus = (state) => local.set({ ...(state && { state }), log: [] });
  } else if (host.shared.get<readonly string[]>('md-log')?.length) {
    const read = () => {
      const log = host.shared.get<readonly string[]>('md-log') ?? [];
      local.set({ state: parseLocalServerLog(log), log });
    };
    read();
    host.shared.watch('md-log-change', read);
  }
  return local;
}
