import { LabCatalogue, type LabCatalogueIndex, type OwnTemplate } from 'shared/lab-catalogue';

// Stands between the laboratory page and the network: once it has the catalogue, it answers the page's questions itself.

interface WorkerClient {
  postMessage(message: unknown): void;
}
interface WaitingEvent extends Event {
  waitUntil(work: Promise<unknown>): void;
}
interface Asked extends Event {
  readonly request: Request;
  respondWith(answer: Promise<Response>): void;
}
/** What the standard library of pages doesn't know of such a worker. */
interface Scope {
  readonly clients: { claim(): Promise<void>; matchAll(): Promise<readonly WorkerClient[]> };
  skipWaiting(): Promise<void>;
  addEventListener(type: 'install' | 'activate', listener: (event: WaitingEvent) => void): void;
  addEventListener(type: 'fetch', listener: (event: Asked) => void): void;
  addEventListener(type: 'message', listener: (event: WaitingEvent & MessageEvent) => void): void;
}
const scope = globalThis as unknown as Scope;

interface SetTemplate {
  readonly id: string;
  readonly template?: OwnTemplate;
}
type Message =
  { readonly msg: 'ensure-data' | 'reload' } | { readonly msg: 'templates'; readonly templates: SetTemplate | readonly SetTemplate[] };

let catalogue: LabCatalogue | undefined;
let hasLoaded = false;

async function tellPages(): Promise<void> {
  for (const page of await scope.clients.matchAll()) page.postMessage({ msg: 'indexLoaded', ok: catalogue !== undefined });
}

/** Takes the catalogue from the first place that has it. Meanwhile, and without one, the network answers. */
async function load(): Promise<void> {
  hasLoaded = true;
  catalogue = undefined;
  const sources = new URL(location.href).searchParams.get('sources')?.split(',') ?? [];
  for (const source of sources) {
    try {
      const answer = await fetch(source, { cache: 'no-cache' });
      if (!answer.ok) throw new Error(`answer ${answer.status}`);
      catalogue = new LabCatalogue((await answer.json()) as LabCatalogueIndex);
      break;
    } catch (error) {
      console.warn('no catalogue from', source, error);
    }
  }
  if (!catalogue) console.error('there is no catalogue: the server answers all questions');
  await tellPages();
}

function setTemplates(templates: readonly SetTemplate[]): void {
  for (const { id, template } of templates) {
    try {
      catalogue?.setTemplate(id, template);
    } catch (error) {
      console.error('an own template can not be found', id, error);
    }
  }
}

scope.addEventListener('install', (event) => event.waitUntil(scope.skipWaiting()));
scope.addEventListener('activate', (event) => event.waitUntil(scope.clients.claim().then(load)));

scope.addEventListener('message', (event) => {
  const message = event.data as Message | null; // an empty one only keeps the worker awake
  // The browser may have stopped the worker all the same: it has lost everything then.
  if (!hasLoaded || message?.msg === 'reload') event.waitUntil(load());
  else if (message?.msg === 'templates') setTemplates([message.templates].flat());
  else if (message?.msg === 'ensure-data') event.waitUntil(tellPages());
});

scope.addEventListener('fetch', (event) => {
  const { request } = event;
  const { pathname: path, searchParams: query } = new URL(request.url);
  const answer = catalogue?.answerTo({ path, method: request.method, query });
  if (!answer) return;
  const isPost = request.method === 'POST';
  event.respondWith((isPost ? request.json() : Promise.resolve()).then((body) => Response.json(answer(body))));
});
