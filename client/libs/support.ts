/** Only the desktop program can write to the support, and not each knows whereto. */
export const offersTickets = (): boolean => globalThis.host?.shared.get('tickets') === true;

/** Lets the user write to the support, with texts that are there already. */
export const openTicket = (texts?: { readonly subject: string; readonly description: string }): void =>
  globalThis.host?.send('support-open-dlg', texts);
