/** The workstation's name: what the user calls it, else what the host does. */
export const getVeskHostname = (fallback = true): string =>
  localStorage.getItem('vesk_hostname_user') || (fallback && localStorage.getItem('vesk_hostname')) || '';

/** An empty name gives the host's back. */
export function setVeskHostname(name: string): void {
  if (name) localStorage.setItem('vesk_hostname_user', name);
  else localStorage.removeItem('vesk_hostname_user');
}
