import type { HostBridge } from 'shared/host';
import { copyInPage } from '#shell/desktop/clipboard';

/**
 * What the host's scripts on outside sites have in common. It runs in the page, where it is sent as text, so it uses nothing
 * from outside itself.
 */
function siteTools(host: HostBridge, copy: typeof copyInPage) {
  const { setTimeout: later } = window;
  const pause = (time: number) => new Promise((resolve) => later(resolve, time));
  /** Looks again and again, for as long as the page is there. */
  const until = async <T>(look: () => T | null | undefined | false | '', every = 100): Promise<T> => {
    for (;;) {
      const found = look();
      if (found) return found;
      await pause(every);
    }
  };
  return {
    host,
    pause,
    until,
    element: <E extends HTMLElement = HTMLInputElement>(selector: string) => until(() => document.querySelector<E>(selector)),
    /** The site's own code hears of the value by the event. */
    fill(field: HTMLInputElement | HTMLSelectElement | null | undefined, value: unknown, event: 'input' | 'change' = 'input') {
      if (!field) return;
      field.value = String(value ?? '');
      field.dispatchEvent(new Event(event, { bubbles: true }));
    },
    copy,
    loaded: new Promise<void>((resolve) => addEventListener('load', () => resolve())),
    /** Without a dash and a country at its end, a patient's code is that of an insured person here. */
    isForeigner: (code: string) => /-\w+$/.test(code),
    /** Each diagnosis once, as the laboratories write it. */
    diagnoses: (given: string | readonly string[] = []) =>
      [...new Set([given].flat())].filter(Boolean).map((code) => code.replace('.', '')),
  };
}

export type SiteTools = ReturnType<typeof siteTools>;

/** What runs in a site's page. There is nothing to do any more once the task is done, or when there never was one. */
export type SiteScript<Task> = (site: SiteTools, task: Task | undefined) => void;

/**
 * The preload script of a site's window. It runs wherever the window gets to, but the host has an answer only for the site that
 * was meant: elsewhere the page stays as it is.
 */
export const sitePreload = <Task>(script: SiteScript<Task>): string => `{
  let given;
  try {
    given = host.sendSync('site-task');
  } catch {
    // a page that may ask for nothing
  }
  if (given) (${script})((${siteTools})(host, ${copyInPage}), given.task);
}`;
