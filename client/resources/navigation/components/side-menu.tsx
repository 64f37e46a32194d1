import { useSelector } from 'react-redux';
import hotkeyMap, { type BindingName } from '#configs/hotkeyMap';
import { selRouteName } from '#reducers/app';
import { Icon } from '#resources/components/icon.tsx';
import type { RouteRecord } from '#services/router';

const bindings: Readonly<Record<string, BindingName>> = {
  patient: 'pagePacient',
  stack: 'pageStack',
  calendar: 'pageCalendar',
  home: 'pageHelp',
  support: 'pagePodpora',
};

/** The first of the keys that lead to the page. */
const keyOf = (name: string): string | undefined => bindings[name] && (hotkeyMap[bindings[name]] as string).split('/', 1)[0];

interface SideMenuProps {
  readonly navigation: readonly RouteRecord[];
  readonly navigateTo: (route: string) => void;
}

/** The pages of the application. */
export function SideMenu({ navigation, navigateTo }: SideMenuProps) {
  const current = useSelector(selRouteName);
  return (
    <nav className="side-menu" aria-label="Obrazovky">
      {navigation.map(({ name, title, menu }) => (
        <button
          key={name}
          type="button"
          className={`${menu?.size ?? 'medium'} ${menu?.separator ? 'separator' : ''}`}
          aria-current={name === current ? 'page' : undefined}
          onClick={() => navigateTo(name)}
        >
          <Icon name={menu?.icon} />
          <span className="label">{title}</span>
          {keyOf(name) && <kbd>{keyOf(name)}</kbd>}
        </button>
      ))}
    </nav>
  );
}
