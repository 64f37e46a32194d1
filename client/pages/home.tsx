import { Button } from '@mantine/core';
import { useSelector } from 'react-redux';
import logo from 'shared/logo.svg';
import { environment } from '#configs/environment';
import { selCurrentIdentityName, selCurrentUser } from '#reducers/current-user';
import { logout } from '#services/authentication';

/** Who is logged in, and where. */
export function Home() {
  const { userName, serverName } = useSelector(selCurrentUser);
  const identityName = useSelector(selCurrentIdentityName);
  return (
    <main className="panel">
      <img src={logo} alt="" width="45" height="40" />
      <div className="grow">
        <h1>{identityName ?? userName}</h1>
        <p className="soft">
          {userName} · {serverName} · Vesk UI {environment.__uiver__}
        </p>
      </div>
      <Button variant="default" onClick={() => void logout()}>
        Odhlásiť
      </Button>
    </main>
  );
}
