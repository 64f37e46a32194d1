import type { MouseEvent } from 'react';
import { useSelector } from 'react-redux';
import { globalHotkeyHelp } from '#configs/hotkeyConfig';
import { callRemoteSupport, offersRemoteSupport } from '#libs/call-remote-support';
import { dispatch } from '#libs/store';
import { offersTickets, openTicket } from '#libs/support';
import { sagaShowStoreStateInfo } from '#reducers/app';
import { selCurrentUser, selCurrentUserIdentity, serCuLogout, serQuit } from '#reducers/current-user';
import { Icon } from '#resources/components/icon.tsx';
import { Hotkeys } from '#resources/hotkeys/hotkeys';

interface Link {
  readonly icon: string;
  readonly label: string;
  readonly keys?: string;
  readonly run: () => void;
}

/** Finds instructions. */
export function openHelp(): void {
  if (globalHotkeyHelp.openHelpSearch) Hotkeys.execute(globalHotkeyHelp.openHelpSearch);
}

const help: Link = { icon: 'help_outline', label: 'Nápoveda', run: openHelp };
const logout: Link = { icon: 'exit_to_app', label: 'Odhlásiť', run: () => dispatch(serCuLogout()) };
const quit: Link = { icon: 'close', label: 'Ukončiť', run: () => dispatch(serQuit()) };
const ticket: Link = { icon: 'bug_report', label: 'Požiadavka', keys: '(Ctrl+Alt+P)', run: () => openTicket() };
const remoteSupport: Link = { icon: 'desktop_windows', label: 'Podpora', run: callRemoteSupport };
const backup: Link = { icon: 'backup', label: 'Zálohovať', run: () => globalThis.host?.send('ui-backup-dlg') };

/** Only the desktop program can be ended from here, and only the data server that it has started is backed up by it. */
function offeredLinks(): readonly Link[] {
  const { host } = globalThis;
  if (!host) return [help, logout];
  return [
    ...[help, logout, quit],
    ...(offersTickets() ? [ticket] : []),
    ...(offersRemoteSupport() ? [remoteSupport] : []),
    ...(host.shared.get('qvMdStarting') ? [backup] : []),
  ];
}

/** Who works here, and how he leaves. `close` closes the menu before something is done. */
export function UserWidget({ close }: { readonly close: () => void }) {
  const { display, userName, ci } = useSelector(selCurrentUser);
  const identity = useSelector(selCurrentUserIdentity);
  const run =
    (link: Link) =>
    ({ ctrlKey, shiftKey }: MouseEvent) => {
      close();
      if (link === help && ctrlKey && shiftKey) dispatch(sagaShowStoreStateInfo());
      else link.run();
    };
  return (
    <header className="user-widget">
      <h2>{display ?? userName}</h2>
      {identity && (
        <p>
          {identity.info.name}
          <br />
          {ci?.replace('_', '/')}
        </p>
      )}
      <div className="links">
        {offeredLinks().map((link) => (
          <button key={link.label} type="button" onClick={run(link)}>
            <Icon name={link.icon} />
            {link.label}
            {link.keys && <small>{link.keys}</small>}
          </button>
        ))}
      </div>
    </header>
  );
}
