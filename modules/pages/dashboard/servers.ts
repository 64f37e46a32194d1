import type { NewCertificate } from 'shared/host';
import { sameAddress, withTrailingSlash } from './address.ts';
import type { AppInfo } from './app-info.ts';
import { forgetLogin, type LoginDashboardSettings, openDashboardSettings, type StoredServer } from './settings.ts';
import { createStore, type Store } from './store.ts';

/** A listed server with what the last status check or notice said of it. */
export interface ServerEntry extends StoredServer {
  readonly online: boolean;
  /** "v" and the number, as the server told it. */
  readonly version?: string;
  /** Why it can't be reached: it shows another certificate than the one that was accepted. */
  readonly certificate?: NewCertificate | undefined;
}

export interface Message {
  readonly text: string;
  readonly style: 'error' | 'warning';
  /** Stands after the text, with a full stop. */
  readonly link?: string;
}

export interface PageState {
  /** In the order in which they were added. */
  readonly servers: readonly ServerEntry[];
  readonly message?: Message | undefined;
  /** The server that the login form is open for, as it was when the form opened: what is typed goes to that address. */
  readonly loginForm?: ServerEntry | undefined;
  /** The server form: empty to add a server, else the one to change. */
  readonly serverForm?: Partial<StoredServer> | undefined;
}

/** A server that may not be listed yet. */
export type ServerFields = Omit<StoredServer, '_id'> & { readonly _id?: number | undefined };

const STATUS_INTERVAL = 30_000;
const STATUS_LIMIT = 2_000;
/** Time that a server gets to be found before it is asked. */
const FIRST_STATUS = 2_000;
/** While the local server tells of its start, it is asked at once and a few times more: it has much to do then. */
const [SOON, AGAIN, TIMES] = [300, 3_000, 5];

const toStored = ({ _id, id, text, username, label }: StoredServer): StoredServer => ({
  _id,
  id,
  ...(text && { text }),
  ...(username && { username }),
  ...(label && { label }),
});

export const refusedCertificate = (address: string): NewCertificate | undefined =>
  /^https:/i.test(address) ? globalThis.host?.sendSync('certificate-refused', address) : undefined;

/** The version of a server that is ready, else undefined. */
async function requestStatus(address: string, signal: AbortSignal): Promise<string | undefined> {
  try {
    const response = await fetch(`${withTrailingSlash(address)}_status`, {
      signal: AbortSignal.any([signal, AbortSignal.timeout(STATUS_LIMIT)]),
    });
    const body = await response.text();
    return /^VeskMD v.*$/.test(body) ? body.replace('VeskMD', '').trim() : undefined;
  } catch {
    return undefined;
  }
}

/** What the host tells about a server on the network: found with its name, or gone. */
interface Discovery {
  readonly online: boolean;
  readonly id: string;
  readonly text?: string;
}

/** The data servers that the user works with: the list, its storage, discovery and status. */
export class Servers {
  readonly appInfo: AppInfo;
  readonly page: Store<PageState> = createStore<PageState>({ servers: [] });
  readonly settings: Store<LoginDashboardSettings>;
  #nextPass: number | undefined;
  #quickPasses = 0;
  #pass = new AbortController();
  #attempt = new AbortController();

  constructor(appInfo: AppInfo) {
    this.appInfo = appInfo;
    this.settings = openDashboardSettings(() => this.showDashboardMessage('Nastavenia prihlásenia sa nedajú načítať alebo uložiť.'));
    for (const server of this.settings.value.servers) {
      const taken = this.page.value.servers.some(({ _id }) => _id === server._id); // earlier versions could give an id twice
      this.#append(taken ? { ...server, _id: this.#newId() } : server, false);
    }
  }

  update(change: Partial<PageState>): void {
    this.page.set({ ...this.page.value, ...change });
  }

  showDashboardMessage(text?: string): void {
    this.update({ message: text ? { text, style: 'error' } : undefined });
  }

  /**
   * Begins to log in to a server. An earlier attempt ends here: its late answer must not open another practice than the
   * one chosen last. Only the login form that is named stays open.
   */
  startAttempt(loginForm?: ServerEntry): AbortSignal {
    this.#attempt.abort();
    this.#attempt = new AbortController();
    this.update({ loginForm, message: undefined });
    return this.#attempt.signal;
  }

  /** Goes on as soon as the next word about the server says that it is ready, unless the user turns to something else before. */
  onceReady({ _id }: ServerEntry, attempt: AbortSignal, goOn: (server: ServerEntry) => void): void {
    const find = ({ servers }: PageState) => servers.find((entry) => entry._id === _id);
    const before = find(this.page.value);
    const end = this.page.subscribe((page) => {
      const entry = find(page);
      if (!attempt.aborted && (entry === before || !entry?.online)) return;
      end();
      if (!attempt.aborted && entry) goOn(entry);
    });
  }

  closeLoginForm(): void {
    this.startAttempt();
  }

  /** Opens the form that adds a server, or changes the given one. */
  openServerForm(server: Partial<StoredServer> = {}): void {
    this.startAttempt();
    this.update({ serverForm: server });
  }

  closeServerForm(): void {
    this.update({ serverForm: undefined, message: undefined });
  }

  confirmServerForm(server: ServerFields): void {
    this.upsertServerEntry(server);
    this.closeServerForm();
    this.discoverServers();
    this.pollServerStatusIn(FIRST_STATUS);
  }

  persistServers(): void {
    this.settings.set({ ...this.settings.value, servers: this.page.value.servers.map(toStored) });
  }

  /** Adds a server, or changes what is stored of the one with the same `_id`. */
  upsertServerEntry(server: ServerFields): void {
    const { servers } = this.page.value;
    const known = servers.find(({ _id }) => _id === server._id);
    if (!known) {
      this.#append(toStored({ ...server, _id: this.#newId() }), false);
    } else {
      if ((known.username ?? '') !== (server.username ?? '')) forgetLogin(this.settings, known);
      const changed = toStored({ ...server, _id: known._id });
      const status = sameAddress(known.id, changed.id)
        ? { online: known.online, ...(known.version && { version: known.version }) }
        : { online: false };
      this.update({ servers: servers.map((entry) => (entry === known ? { ...changed, ...status } : entry)) });
    }
    this.persistServers();
  }

  /** The user name of the first login to a server that had none. */
  setUsername({ _id }: ServerEntry, username: string): void {
    const entry = this.page.value.servers.find((server) => server._id === _id);
    if (entry) this.upsertServerEntry({ ...entry, username });
  }

  /** Takes over the address of a server that is known by its name; a new one is listed and stored with its first status. */
  #discovered(notice: Discovery): void {
    const { servers } = this.page.value;
    if (!notice.text) {
      const gone = (entry: ServerEntry) => sameAddress(entry.id, notice.id);
      this.update({ servers: servers.map((entry) => (gone(entry) ? { ...entry, online: false } : entry)) });
      return;
    }
    const known = servers.find(({ text }) => text === notice.text);
    if (!known) {
      this.#append({ _id: this.#newId(), id: notice.id, text: notice.text }, true);
      return;
    }
    // Anybody on the network can announce a name: nothing of it may end the encryption that the user chose.
    if (known.id.startsWith('https:') && !notice.id.startsWith('https:')) return;
    const { version: _outdated, ...entry } = known;
    this.update({ servers: servers.map((other) => (other === known ? { ...entry, id: notice.id, online: true } : other)) });
    this.persistServers();
  }

  #append(server: StoredServer, online: boolean): void {
    this.update({ servers: [...this.page.value.servers, { ...server, online }] });
  }

  /** The time, and never one that another entry has. */
  #newId(): number {
    return Math.max(Date.now(), ...this.page.value.servers.map(({ _id }) => _id + 1));
  }

  deleteServerEntry({ _id }: ServerEntry): void {
    this.update({ servers: this.page.value.servers.filter((entry) => entry._id !== _id) });
    this.persistServers();
    this.pollServerStatus();
  }

  toggleDefaultServer({ _id }: ServerEntry): void {
    const { defaultServer, ...settings } = this.settings.value;
    this.settings.set(defaultServer === _id ? settings : { ...settings, defaultServer: _id });
  }

  /** Looks for servers and follows the listed ones, until the page ends. */
  follow(): () => void {
    const { host } = globalThis;
    const end = host?.on('md-discovery', (notice: Discovery) => this.#discovered(notice));
    const endLog = host?.shared.watch('md-log-change', () => {
      this.#quickPasses = TIMES;
      this.pollServerStatusIn(SOON);
    });
    this.discoverServers();
    this.pollServerStatusIn(FIRST_STATUS);
    return () => {
      end?.();
      endLog?.();
      clearTimeout(this.#nextPass);
      this.#pass.abort();
    };
  }

  discoverServers(): void {
    const { host } = globalThis;
    if (!host) {
      console.warn('servers are found inside the desktop program only');
      return;
    }
    host.send('search-md-stop', {});
    host.send('search-md', {});
  }

  /** Asks every listed server at once whether it is ready, and again every half a minute. */
  pollServerStatus(): void {
    this.pollServerStatusIn(this.#quickPasses > 0 ? AGAIN : STATUS_INTERVAL);
    this.#quickPasses--;
    this.#pass.abort();
    this.#pass = new AbortController();
    const { signal } = this.#pass;
    // Of many servers the answers come almost at once: drawing the list after each would make the last ones late.
    const results = new Map<ServerEntry['id'], Partial<ServerEntry>>();
    const show = () => {
      if (signal.aborted) return; // a newer pass has asked again
      const { servers } = this.page.value;
      // An entry may lead elsewhere by now.
      this.update({
        servers: servers.map((entry) => (results.has(entry.id) ? { online: false, ...toStored(entry), ...results.get(entry.id) } : entry)),
      });
      results.clear();
      this.persistServers();
    };
    for (const id of new Set(this.page.value.servers.map((entry) => entry.id))) {
      requestStatus(id, signal).then((version) => {
        if (results.size === 0) setTimeout(show);
        results.set(id, version === undefined ? { certificate: refusedCertificate(id) } : { online: true, version });
      });
    }
  }

  pollServerStatusIn(delay: number): void {
    clearTimeout(this.#nextPass);
    this.#nextPass = window.setTimeout(() => this.pollServerStatus(), delay);
  }
}
