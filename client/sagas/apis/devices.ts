import type { SearchItem, SearchResult } from 'shared/search-result';
import { textSearch } from 'shared/search-text';
import { dispatch, globalState } from '#libs/store';
import { redSetDevices, selDevices } from '#reducers/app';
import { selCurrentPatientId } from '#reducers/patient';
import { currentDataForPrint } from '#resources/models/print-data';
import { getAccessToken } from '#services/stored-login';

type Scope = 'global' | 'patient';

/** A medical device or another source of data that the host can ask. */
interface Device {
  readonly id: string;
  readonly title: string;
  readonly description?: string;
  readonly params?: Readonly<Record<string, unknown>>;
  /** The fields of a form that is to be filled in first. */
  readonly gui?: readonly unknown[];
  /** When it is offered: always, or while a patient is open. */
  readonly when?: readonly Scope[];
}

export const getDevicesList = (): readonly Device[] => selDevices(globalState()) as readonly Device[];

/** Nothing asks for the form of a device yet. */
export const getUsableDevices = (): readonly Device[] => getDevicesList().filter(({ gui }) => !gui?.length);

/** Asks the host for its devices. */
export function loadDevices(): void {
  const { host } = globalThis;
  if (!host) return;
  const stop = host.on('devices-set-list', ({ devices }: { readonly devices?: readonly Device[] }) => {
    stop();
    if (devices) dispatch(redSetDevices(devices));
  });
  host.send('devices-get-list');
}

const scopesOf = ({ when = ['patient'] }: Device) => when;

const itemOf = (device: Device): SearchItem => ({
  classId: 'zdroj',
  itemId: `zdroj/${device.id}`,
  displayName: device.title,
  displayCode: device.id,
  ...(scopesOf(device)[0] === 'patient' && { displayCode1: 'pre pacienta' }),
  actionFn: async () =>
    globalThis.host?.send('devices-get-data', { device, data: { ...(await currentDataForPrint(true)), mdToken: getAccessToken() } }),
});

/** The search source of devices: those whose title holds one of the words, or the one that the text names. */
async function search({ text, words }: { readonly text: string; readonly words: readonly string[] }): Promise<SearchResult> {
  const scopes: Scope[] = selCurrentPatientId(globalState()) ? ['global', 'patient'] : ['global'];
  const offered = getUsableDevices().filter((device) => scopesOf(device).some((scope) => scopes.includes(scope)));
  const named = offered.find(({ id }) => id === text);
  const found = named ? [named] : offered.filter(({ title }) => words.length === 0 || textSearch(title, words));
  return { sources: [{ all: true, src: 'zdroj' }], items: found.map(itemOf) };
}

export default { search };
