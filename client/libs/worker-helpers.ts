import type { RenderAnswer, RenderTask } from '#workers/json-to-dekurz';

/**
 * The page's way to its rendering worker. Every answer goes to everyone who listens, and each knows its own by `refId`. Every
 * task is answered, also one that failed: then with `error` in place of `res`.
 */

type Listener = (answer: RenderAnswer) => void;

/** Rendering an entry takes milliseconds. Longer than this, the worker hangs. */
const PATIENCE = 30_000;

const listeners = new Map<symbol, Listener>();
/** Tasks without an answer, as far as the answer repeats them. The worker takes them in turn. */
const waiting: RenderAnswer[] = [];
let worker: Worker | undefined;
let patience: ReturnType<typeof setTimeout> | undefined;

function startWorker(): Worker {
  const started = new Worker(new URL('../workers/json-to-dekurz.ts', import.meta.url), { type: 'module', name: 'json-to-dekurz' });
  started.onmessage = ({ data }: MessageEvent<RenderAnswer>) => {
    waiting.shift();
    watch();
    tell(data);
  };
  // The worker answers for what it can't render; here it has stopped, or never came up.
  started.onerror = ({ message }) => giveUp(message || 'The rendering worker stopped');
  started.postMessage(JSON.stringify({ _type: 'init' }));
  return started;
}

function watch(): void {
  clearTimeout(patience);
  if (waiting.length > 0) patience = setTimeout(() => giveUp('The rendering worker gives no answer'), PATIENCE);
}

/** Answers for the worker. The next task gets a new one. */
function giveUp(error: string): void {
  worker?.terminate();
  worker = undefined;
  clearTimeout(patience);
  for (const task of waiting.splice(0)) tell({ ...task, error });
}

function tell(answer: RenderAnswer): void {
  for (const listener of listeners.values()) {
    try {
      listener(answer);
    } catch (error) {
      // The others wait for the answer too.
      reportError(error);
    }
  }
}

/** Sends a task to the worker: an entry to render, as "json2html". */
export function dispatchTask(type: string, payload: RenderTask): void {
  worker ??= startWorker();
  const { json, ...task } = payload;
  waiting.push({ _type: type, ...task });
  if (waiting.length === 1) watch();
  worker.postMessage(JSON.stringify({ _type: type, ...task, json }));
}

/** Hears every answer until the returned function is called. The key only names the listener. */
export function addResponseListener(key: string, listener: Listener): () => void {
  const registration = Symbol(key);
  listeners.set(registration, listener);
  return () => {
    listeners.delete(registration);
  };
}

/** Gives the listeners an answer of the page's own, as if the worker had sent it. */
export const emulateTaskResponse = (type: string, payload: Omit<RenderAnswer, '_type'>): void => tell({ _type: type, ...payload });

// Ready by the time a patient is opened. Workflows that render are also tested where there are no such workers.
if ('Worker' in globalThis) worker = startWorker();
