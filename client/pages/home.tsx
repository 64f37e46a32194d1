import { Button } from '@mantine/core';
import logo from 'shared/logo.svg';
import { environment } from '#configs/environment';
import type { CurrentUser } from '#sagas/current-user-sagas';
import { logout } from '#services/authentication';

/** Who is logged in, and where. */
export function Home({ currentUser }: { currentUser: CurrentUser }) {
  const { info } = currentUser.identities[currentUser.ci] ?? {};
  return (
    <main className="panel">
      <img src={logo} alt="" width="45" height="40" />
      <div className="grow">
        <h1>{info?.name ?? currentUser.userName}</h1>
        <p className="soft">
          {currentUser.userName} · {currentUser.serverName} · Vesk UI {environment.__uiver__}
        </p>
      </div>
      <Button variant="default" onClick={() => void logout()}>
        Odhlásiť
      </Button>
    </main>
  );
}
