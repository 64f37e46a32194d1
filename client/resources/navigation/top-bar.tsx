import { Button } from '@mantine/core';
import { useSelector } from 'react-redux';
import { LOST_CONNECTION } from '#libs/errors';
import { globalStore } from '#libs/store';
import { selIsPrimusConnected, selRouteTitle } from '#reducers/app';
import { selCurrentIdentityName, selCurrentUserName, selUiFlag, serCuLogout } from '#reducers/current-user';
import type { StoreState } from '#reducers/index';
import { MessagesBadge } from '#resources/navigation/components/messages-badge.tsx';
import { SearchBar } from '#resources/navigation/components/search-bar.tsx';

const selIsCritical = (state: StoreState) => selIsPrimusConnected(state) === false && !selUiFlag(state, 'disableDisconnectAnimation');

/** The bar across the top. It turns red while the server's pushes don't come through. */
export function TopBar() {
  const title = useSelector(selRouteTitle);
  const isCritical = useSelector(selIsCritical);
  const userName = useSelector(selCurrentUserName);
  const identityName = useSelector(selCurrentIdentityName) ?? userName;
  return (
    <header className={`top-bar ${isCritical ? 'topBarCritical' : 'topBarNormal'}`}>
      <h1>{title}</h1>
      <SearchBar />
      <p className="state" role="status">
        {isCritical && LOST_CONNECTION}
      </p>
      <MessagesBadge />
      <span className="user">{identityName}</span>
      <Button variant="default" onClick={() => globalStore().dispatch(serCuLogout())}>
        Odhlásiť
      </Button>
    </header>
  );
}
