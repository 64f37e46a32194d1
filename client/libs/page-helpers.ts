import type { TestHr } from 'shared/cs/repairs';
import { globalState } from '#libs/store';
import { selCiHasAnyRoles } from '#reducers/current-user';

/** Puts a text on the clipboard; markup also as plain text. It works on every address, also without a secure connection. */
export function copyToClipboard(text: string, mime = 'text/plain', plain = text): void {
  const onCopy = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    event.clipboardData?.setData(mime, text);
    if (mime !== 'text/plain') event.clipboardData?.setData('text/plain', plain);
  };
  window.addEventListener('copy', onCopy, { capture: true, once: true });
  document.execCommand('copy');
  window.removeEventListener('copy', onCopy, { capture: true });
}

const FAR = 500;
const MARGIN = 10;

/** Scrolls the container until the element shows at its top. Far away it glides there, so that the eye can follow. */
export function scrollIntoView(element: HTMLElement | null, container: HTMLElement, force = false): void {
  if (!element) return;
  const box = element.getBoundingClientRect();
  const frame = container.getBoundingClientRect();
  const isVisible = box.top > frame.top && box.bottom < frame.bottom;
  if (isVisible && !force) return;
  const top = container.scrollTop + box.top - frame.top - MARGIN;
  container.scrollTo({ top, behavior: Math.abs(top - container.scrollTop) > FAR ? 'smooth' : 'instant' });
}

const timers = new Map<string, ReturnType<typeof setTimeout>>();

/** Runs the function later, in place of what waits under the key; without one that is only called off. */
export function exclusiveTimeout(key: string, run?: () => void, milliseconds?: number): void {
  clearTimeout(timers.get(key));
  if (run) timers.set(key, setTimeout(run, milliseconds));
  else timers.delete(key);
}

type WithPermissions = Pick<TestHr, 'v'> & {
  readonly perm?: { readonly userName?: readonly string[]; readonly roles?: readonly string[] };
};

/** The options that the user may see, by their labels. */
export function filterOptionsList<T extends WithPermissions>(options: readonly T[]): readonly T[] {
  const state = globalState();
  const isOffered = ({ perm = {} }: T) =>
    (!perm.userName || perm.userName.includes(state.currentUser.userName)) && (!perm.roles || selCiHasAnyRoles(state, perm.roles));
  return options.filter(isOffered).toSorted((one, other) => (one.v < other.v ? -1 : Number(one.v > other.v)));
}
