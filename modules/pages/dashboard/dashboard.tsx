import { Button, MantineProvider } from '@mantine/core';
import { useEffect, useState } from 'react';
import type { HostChannels, HostPayload } from 'shared/host';
import logo from 'shared/logo.svg';
import type { AppInfo } from './app-info.ts';
import { Icon } from './icon.tsx';
import { ServerList } from './server-list.tsx';
import type { Servers } from './servers.ts';

/** The login page: which program this is, and the data servers to log in to. */
export const Dashboard = ({ servers }: { servers: Servers }) => (
  <MantineProvider withCssVariables={false} withGlobalClasses={false} forceColorScheme="light">
    <main className="panel">
      <AppInfoHeader appInfo={servers.appInfo} />
      <ServerList servers={servers} />
    </main>
  </MantineProvider>
);

/** Tells the host something; in a plain browser there is nobody to tell. */
function tellHost<K extends keyof HostChannels>(channel: K, ...payload: HostPayload<K>): void {
  if (globalThis.host) globalThis.host.send(channel, ...payload);
  else console.warn(`${channel} works inside the desktop program only`);
}

/** Support is offered unless the host says otherwise, and not before it has said so. */
function useSupport(): boolean {
  const [enabled, setEnabled] = useState(!globalThis.host);
  useEffect(() => {
    const end = globalThis.host?.on('ui-support-is-disabled:re', (answer: { disableBits?: number } | undefined) => {
      end?.();
      setEnabled(!answer?.disableBits);
    });
    globalThis.host?.send('ui-support-is-disabled');
    return end;
  }, []);
  return enabled;
}

/** Whether the host has a helpdesk to write to, or a place from which the program for remote support comes. */
function useOffer(name: 'tickets' | 'remoteSupport'): boolean {
  const { shared } = globalThis.host ?? {};
  const isOffered = () => shared?.get<boolean>(name) ?? true;
  const [offered, setOffered] = useState(isOffered);
  useEffect(() => shared?.watch(name, setOffered), [shared, name]);
  return offered;
}

function AppInfoHeader({ appInfo }: { appInfo: AppInfo }) {
  const support = useSupport();
  const tickets = useOffer('tickets');
  const remoteSupport = useOffer('remoteSupport');
  const quit = () => (globalThis.host ? window.close() : console.warn('only the desktop program can be ended here'));
  return (
    <header>
      <img src={logo} alt="" width="45" height="40" />
      <h1>
        Vesk UI <small className="soft">{appInfo.versionDisplay}</small>
      </h1>
      {support && tickets && (
        <Button
          variant="default"
          leftSection={<Icon name="bug_report" />}
          title="Otvorí dialóg pre nahlásenie chyby v programe."
          onClick={() => tellHost('support-open-dlg')}
        >
          Požiadavka
        </Button>
      )}
      {support && remoteSupport && (
        <Button
          variant="default"
          leftSection={<Icon name="desktop_windows" />}
          title="Použite v prípade, že vás podpora Vesk požiada o umožnenie vzdialeného prístupu."
          onClick={() => tellHost('ui-remote-support', {})}
        >
          Podpora
        </Button>
      )}
      <Button variant="default" className="quit" leftSection={<Icon name="close" />} title="Ukončí program Vesk." onClick={quit}>
        Ukončiť
      </Button>
    </header>
  );
}
