import { useEffect, useState } from 'react';
import { useSelector } from 'react-redux';
import { environment } from '#configs/environment';
import hotkeyMap from '#configs/hotkeyMap';
import { callRemoteSupport, offersRemoteSupport } from '#libs/call-remote-support';
import { dispatch } from '#libs/store';
import { offersTickets, openTicket } from '#libs/support';
import { versionText } from '#libs/version';
import { changeLayout } from '#reducers/app';
import { selCurrentUser, selCurrentUserIdentity } from '#reducers/current-user';
import { HelpText } from '#resources/components/help-text.tsx';
import { OutsideLink } from '#resources/components/outside-link.tsx';
import { openHelp } from '#resources/navigation/components/user-widget.tsx';
import { apiS, path } from '#services/endpoints';

const { kbHost, makerChanges } = environment;

/** The knowledge base has a manual for each installation; without one the data server has a short one. */
async function fetchManual(instid: string, spec: string | undefined): Promise<string> {
  if (!kbHost) return (await apiS.download(path`kb/man`, { instid, spec })).text();
  const answer = await fetch(`${kbHost}/kb/man?${new URLSearchParams({ instid, spec: spec ?? '' })}`);
  if (!answer.ok) throw new Error(`Cannot load help for instId = ${instid}`);
  return answer.text();
}

/** How to reach the support, the manual, and which versions run. */
export default function Support() {
  const { customerInst, serverVersion } = useSelector(selCurrentUser);
  const identity = useSelector(selCurrentUserIdentity);
  const [manual, setManual] = useState<string>();
  useEffect(() => void dispatch(changeLayout({ showRightPanel: false })), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, for who opens the page
  useEffect(() => {
    fetchManual(customerInst?.trim() ?? '', identity?.info.specialization).then(setManual, (error: unknown) => {
      console.error('the manual can not be read', error);
      setManual('');
    });
  }, []);
  return (
    <section className="panel home">
      <nav>
        {offersTickets() && (
          <button type="button" onClick={() => openTicket()}>
            Zaslať dotaz / nahlásiť problém <kbd>Ctrl+Alt+P</kbd>
          </button>
        )}
        <button type="button" onClick={openHelp}>
          Vyhľadanie nápovedy <kbd>{hotkeyMap.openHelpSearch}</kbd>
        </button>
        {offersRemoteSupport() && (
          <button type="button" onClick={callRemoteSupport}>
            Vzdialená pomoc
          </button>
        )}
      </nav>
      {manual === undefined ? <progress aria-label="Načítava sa príručka" /> : <HelpText html={manual} />}
      <p className="versions">
        {makerChanges && <OutsideLink href={makerChanges}>Zoznam zmien v Vesk</OutsideLink>}
        Verzia (UI/MD):{' '}
        <b>
          {versionText()}/{serverVersion}
        </b>
      </p>
    </section>
  );
}
