import type { HelloAnswer } from 'shared/md';

/** Has the desktop program offer what a server has to update it with. Goes on when the user has decided. */
export function offerUpgrade(upgrade: HelloAnswer['upgrade'] | undefined, server: string): void {
  const { host } = globalThis;
  if (!host || !upgrade) return;
  try {
    host.sendSync('ui-update-ready', { ...upgrade, baseUrl: new URL(`${server.replace(/\/$/, '')}/updates`, location.href).href });
  } catch (error) {
    console.error('the host could not take the upgrade', error); // who must work can do so with the old program
  }
}
