import type { Caller, Shell, ShellWindow } from '../shell/types.ts';

export interface Sent {
  readonly channel: string;
  readonly payload: unknown;
}

export const OWN_PAGES = 'http://vesk.localhost';

/** The channels that a module registers, with one main window whose page calls them and keeps what it is sent. */
export function fakeShell() {
  const handlers = new Map<string, (payload: never, caller: Caller) => unknown>();
  const sent: Sent[] = [];
  const handle = (channel: string, handler: (payload: never, caller: Caller) => unknown) => {
    handlers.set(channel, handler);
    return () => handlers.delete(channel);
  };
  const window = {
    name: 'main',
    closed: false,
    send: (channel: string, payload: unknown) => sent.push({ channel, payload }),
  } as unknown as ShellWindow;
  return {
    shell: { handle, handleSync: handle, window: () => window, pageUrl: (path: string) => `${OWN_PAGES}/${path}` } as unknown as Shell,
    window,
    sent,
    call: async (channel: string, payload: unknown = undefined, origin = 'http://127.0.0.1') =>
      handlers.get(channel)?.(payload as never, { window, origin } as Caller),
  };
}
