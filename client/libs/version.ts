import { environment } from '#configs/environment';

const { __uiver__ = '' } = environment;

/** What servers are told as the client's version. */
export const uiVersion = (): string => (globalThis.host && localStorage.getItem('vesk_version_info')) || __uiver__;

/** The version as users see it: inside the desktop program its own, and that of the page where they differ. */
export function versionText(fallback = ''): string {
  if (!globalThis.host) return __uiver__ ? `v${__uiver__}` : fallback;
  const ofHost = (localStorage.getItem('vesk_version_info') ?? '').split(' ').at(-1) ?? '';
  return `v${ofHost}e${__uiver__ && __uiver__ !== ofHost ? `/${__uiver__}` : ''}`;
}
