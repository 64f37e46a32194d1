import { useEffect, useState } from 'react';
import { useSelector } from 'react-redux';
import { toDate } from 'shared/dates';
import { callRemoteSupport, offersRemoteSupport } from '#libs/call-remote-support';
import { LOST_CONNECTION } from '#libs/errors';
import { eventAggregator } from '#libs/page-events';
import { dispatch } from '#libs/store';
import { selIsPrimusConnected, selRouteTitle, showSidebar } from '#reducers/app';
import { selUiFlag } from '#reducers/current-user';
import type { StoreState } from '#reducers/index';
import { selCurrentPatient } from '#reducers/patient';
import { qvTooltip } from '#resources/components/qv-tooltip';
import { MessagesBadge } from '#resources/navigation/components/messages-badge.tsx';
import { SearchBar } from '#resources/navigation/components/search-bar.tsx';
import { TasksBadge } from '#resources/navigation/components/tasks-badge.tsx';
import { UserIdentityInfo } from '#resources/navigation/components/user-identity-info.tsx';
import { openHelp } from '#resources/navigation/components/user-widget.tsx';
import { SpeedDialDropdown } from '#resources/navigation/speed-dial-dropdown.tsx';

const selIsCritical = (state: StoreState) => !selIsPrimusConnected(state) && !selUiFlag(state, 'disableDisconnectAnimation');

const NAME_LENGTH = 9;

/** Who is open. It pales while something is written to the server. */
function CurrentPatient() {
  const { lastName = '', birthDate } = useSelector(selCurrentPatient) ?? {};
  const [isWriting, setWriting] = useState(false);
  useEffect(() => eventAggregator.subscribe('signal-write', setWriting), []);
  return (
    <div className={`current-patient gdpr ${isWriting ? 'active' : 'stale'}`} title="Aktuálny pacient">
      <span>{(lastName ?? '').slice(0, NAME_LENGTH)}</span>
      <span>{toDate(birthDate)?.getFullYear()}</span>
    </div>
  );
}

/** The bar across the top. It is red while the server's pushes don't come through. */
export function TopBar() {
  const title = useSelector(selRouteTitle);
  const isCritical = useSelector(selIsCritical);
  const isConnected = useSelector(selIsPrimusConnected);
  return (
    <header className={`top-bar ${isCritical ? 'topBarCritical' : 'topBarNormal'} ${isConnected === undefined ? 'connecting' : ''}`}>
      <div className="title">
        <button
          type="button"
          className="icon"
          aria-label="Hlavné menu"
          title={qvTooltip('menuMain')}
          onClick={() => dispatch(showSidebar(true))}
        >
          menu
        </button>
        <div>
          <h1>{title}</h1>
          <p role="status">{isConnected === false && LOST_CONNECTION}</p>
        </div>
      </div>
      <SearchBar />
      <div className="actions">
        <SpeedDialDropdown storeKey="app" />
      </div>
      <div className="tools">
        <CurrentPatient />
        <button type="button" className="icon" aria-label="Nápoveda" title="Nápoveda" onClick={openHelp}>
          help_outline
        </button>
        {offersRemoteSupport() && (
          <button type="button" className="icon" aria-label="Podpora" title="Podpora" onClick={callRemoteSupport}>
            desktop_windows
          </button>
        )}
        <MessagesBadge />
        <TasksBadge />
        <UserIdentityInfo />
      </div>
    </header>
  );
}
