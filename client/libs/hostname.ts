/** The workstation's name: what the user calls it, else what the host does. */
export const getVeskHostname = (fallback = true): string =>
  localStorage.getItem('vesk_hostname_user') || (fallback && localStorage.getItem('vesk_hostname')) || '';
