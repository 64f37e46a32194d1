/** Only the desktop program can have the support look at this computer, and not each knows where its program comes from. */
export const offersRemoteSupport = (): boolean => globalThis.host?.shared.get('remoteSupport') === true;

/** The support is to see this screen: starts the program for it. */
export const callRemoteSupport = (): void => globalThis.host?.send('ui-remote-support');
