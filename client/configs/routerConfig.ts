import { dispatch, globalState } from '#libs/store';
import { versionText } from '#libs/version';
import { appNavigationSuccess, changeLayout, sagaSetSpeedDialItems, statusBarMessage } from '#reducers/app';
import { selCurrentUser } from '#reducers/current-user';
import { selCurrentPatient } from '#reducers/patient';
import { actionDropdown } from '#resources/components/action-dropdown';
import { contextMenu } from '#resources/components/context-menu';
import type { RouteRecord, RouterOptions } from '#services/router';

/** The pages of the application, in the order of the main menu. */
const routes: readonly RouteRecord[] = [
  {
    name: 'patient',
    route: 'patient/:mode?',
    title: 'Pacient',
    menu: { icon: 'perm_identity', size: 'big', isAvailable: (state) => Boolean(selCurrentPatient(state)) },
    page: () => import('#pages/patient.tsx'),
  },
  {
    name: 'stack',
    route: ['', 'index', 'stack/:focusReasonOn?'],
    title: 'Čakáreň',
    menu: { icon: 'schedule', size: 'big' },
    page: () => import('#pages/stack.tsx'),
  },
  {
    name: 'calendar',
    route: 'calendar',
    title: 'Kalendár',
    menu: { icon: 'work', size: 'big' },
    page: () => import('#pages/calendar.tsx'),
  },
  {
    name: 'home',
    route: 'home',
    title: 'Nástenka',
    menu: { icon: 'dashboard' },
    page: () => import('#pages/home.tsx'),
  },
  {
    name: 'config',
    route: 'config',
    title: 'Nastavenia',
    menu: { icon: 'settings', size: 'small', separator: true },
    page: () => import('#pages/config.tsx'),
  },
  {
    name: 'support',
    route: 'support',
    title: 'Podpora',
    menu: { icon: 'help_outline', size: 'small' },
    page: () => import('#pages/support.tsx'),
  },
  { name: 'template', route: 'template/:id?/:title?', title: 'Vzory', page: () => import('#pages/template.tsx') },
  { name: 'mask', route: 'mask/:id?/:title?', title: 'Masky', page: () => import('#pages/mask.tsx') },
  { name: 'editor', route: 'editor/:id?', title: 'Editor', isQuestion: true, page: () => import('#pages/editor.tsx') },
];

const notFound: RouteRecord = { name: 'not-found', route: [], title: 'Vesk UI', page: () => import('#pages/not-found.tsx') };

/** Who works where, and with which versions: in the title of the window. It holds for the page's life. */
function buildTitle(): string {
  const { userName, serverVersion = '?', serverName } = selCurrentUser(globalState());
  return `${userName} | UI ${versionText('VeskUI')} | MD ${serverVersion}${serverName ? ` @${serverName}` : ''}`;
}
let titleBase: string | undefined;

/** A page starts with the whole frame and without what the one before put there; a move within a page leaves both as they are. */
function beforeEach(next: RouteRecord, earlier: RouteRecord | undefined): void {
  titleBase ??= buildTitle();
  document.title = `${next.title} | ${titleBase}`;
  if (next.name === earlier?.name) return;
  dispatch(changeLayout({ showTopBar: true, showRightPanel: true, showSummary: true }));
  dispatch(statusBarMessage());
  dispatch(sagaSetSpeedDialItems({ items: [] }));
  actionDropdown.closeDropdown();
  contextMenu.closeDropdown();
}

const routerConfig: RouterOptions = {
  routes,
  notFound,
  beforeEach,
  onSuccess: ({ name, title }, route) => dispatch(appNavigationSuccess({ name, title, route })),
};

export default routerConfig;
