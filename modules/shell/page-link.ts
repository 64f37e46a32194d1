import { AsyncLocalStorage } from 'node:async_hooks';
import { randomBytes } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import type { BridgeMessage, HostMessage, SyncAnswer, SyncCall } from '#shell/bridge';
import type { PartCarrier } from '#shell/payload';
import type { BrowserWindow, Target, WindowServices } from '#shell/window';

/** One loaded page that can speak to the host, until it is left. */
export interface Page {
  readonly window: BrowserWindow;
  readonly origin: string;
  /** Whether it has `window.host`; on other pages only the window's preload script speaks. */
  readonly isOwn: boolean;
  tell(...message: HostMessage): void;
  /** The way of large parts, for own pages. */
  readonly carrier: PartCarrier | undefined;
}

interface LivePage extends Page {
  readonly contextId: number;
  /** The number that the page has given itself. */
  id: number | undefined;
  /** How many messages have arrived from the page. */
  heard: number;
}

/** What the window itself does for its page. */
interface Deeds {
  take(message: BridgeMessage): void;
  /** Lets the page reach another server. */
  reach(origin: string): Promise<void>;
}

/** The windows whose pages stand still until the current task has answered them. */
const answering = new AsyncLocalStorage<ReadonlySet<BrowserWindow>>();

/** Whether the caller works on an answer that the window's page waits for. */
export const isAnswering = (window: BrowserWindow): boolean => answering.getStore()?.has(window) ?? false;

/** Any page may send something to the address of the calls. */
function readCall(text = ''): SyncCall | undefined {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Hears the messages and answers the calls of the page that a window shows; the browser says which page it is. */
export class PageLink {
  /** Only the bridge's script in this window knows it. */
  readonly secret = `vesk${randomBytes(16).toString('hex')}`;
  readonly #window: BrowserWindow;
  readonly #services: WindowServices;
  readonly #deeds: Deeds;
  #page: LivePage | undefined;
  /** How many calls wait for their answers. */
  #calls = 0;
  /** Calls that came before the messages that the page had sent first. */
  readonly #early = new Set<() => void>();

  constructor(window: BrowserWindow, services: WindowServices, deeds: Deeds) {
    this.#window = window;
    this.#services = services;
    this.#deeds = deeds;
  }

  /** The page shown now, if it can speak to the host. */
  get page(): Page | undefined {
    return this.#page;
  }

  /** Whether the page stands still until the host has answered it. */
  get isWaiting(): boolean {
    return this.#calls > 0;
  }

  async attach(target: Target): Promise<void> {
    const { session } = target;
    session.on('Runtime.executionContextCreated', ({ context }) => this.#begun(target, context));
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (this.#page?.contextId === executionContextId) this.left();
    });
    session.on('Runtime.executionContextsCleared', () => this.left());
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => this.#heard(executionContextId, payload));
    await Promise.all([session.send('Runtime.enable'), this.permit(target)]);
  }

  /** Gives the window's pages a way to the host, or takes it away, as the template says. */
  async permit({ session }: Target): Promise<void> {
    const { hostAccess, preload } = this.#window.template;
    await session.send(hostAccess || preload !== undefined ? 'Runtime.addBinding' : 'Runtime.removeBinding', { name: this.secret });
  }

  /** The page is gone, and whoever listened there. */
  left(): void {
    const page = this.#page;
    this.#page = undefined;
    if (!page) return;
    this.#services.messages.forget(page);
    this.#services.parts.forget(page);
  }

  #begun({ id: frameId, session }: Target, { id, origin, auxData }: Protocol.Runtime.ExecutionContextDescription): void {
    if (!auxData?.isDefault || auxData.frameId !== frameId) return;
    this.left();
    const { hostAccess, preload } = this.#window.template;
    const isOwn = hostAccess && this.#services.isAllowed(origin);
    if (!isOwn && (hostAccess || preload === undefined)) return;
    const { receiver, parts } = this.#services;
    const page: LivePage = {
      window: this.#window,
      origin,
      isOwn,
      contextId: id,
      id: undefined,
      heard: 0,
      carrier: undefined,
      // Named by its context, a message can't reach another page that has just taken the place of this one.
      tell: (...message) => {
        const expression = `${receiver}(...${JSON.stringify([this.secret, ...message])})`;
        session.send('Runtime.evaluate', { expression, contextId: id }).catch(() => {});
      },
    };
    this.#page = isOwn ? Object.assign(page, { carrier: parts.carrier(page) }) : page;
  }

  #heard(contextId: number, text: string): void {
    const page = this.#page;
    if (page?.contextId !== contextId) {
      this.#services.options.log('warn', `refused a message of a page without host access in the window ${this.#window.name}`);
      return;
    }
    page.heard++;
    const message = JSON.parse(text) as BridgeMessage;
    const [kind] = message;
    if (kind === 'here') page.id = message[2];
    else if (kind === 'send' || kind === 'bus' || kind === 'port' || kind === 'close-port') this.#services.messages.take(page, message);
    else if (page.isOwn) this.#deeds.take(message);
    for (const check of this.#early) check();
  }

  /**
   * The page that calls, once everything has been heard that it said before: messages take another way than calls.
   * Undefined if there is no such page.
   */
  #caller({ page: id, before }: SyncCall): Promise<LivePage | undefined> {
    const PATIENCE_MS = 10_000;
    return new Promise((resolve) => {
      const done = (page?: LivePage) => {
        clearTimeout(patience);
        this.#early.delete(check);
        resolve(page);
      };
      const patience = setTimeout(done, PATIENCE_MS);
      const check = () => {
        const page = this.#page;
        if (page?.id === id && page.heard >= before) done(page);
      };
      this.#early.add(check);
      check();
    });
  }

  /** Answers a synchronous call, which the browser holds back until then. */
  async answer({ id, session }: Target, { requestId, frameId, request }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const answer = (responseCode: number, value: SyncAnswer) => {
      const responseHeaders = [{ name: 'content-type', value: 'application/json' }];
      const body = Buffer.from(JSON.stringify(value)).toString('base64');
      session.send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders, body }).catch(() => {}); // the page has been left
    };
    const call = readCall(request.postData);
    const page = call?.secret === this.secret && frameId === id ? await this.#caller(call) : undefined;
    if (!call || !page || request.headers.Origin !== page.origin) {
      this.#services.options.log('warn', `refused a call of ${request.headers.Origin} in the window ${this.#window.name}`);
      return answer(403, { error: 'refused' });
    }
    if (call.kind === 'reach' && page.isOwn) {
      await this.#deeds.reach(call.about);
      return answer(200, { value: '[]' });
    }
    const inside = new Set([...(answering.getStore() ?? []), this.#window]);
    this.#calls++;
    try {
      answer(200, await answering.run(inside, () => this.#services.messages.answer(page, call)));
    } finally {
      this.#calls--;
    }
  }
}
