import type { ComponentType } from 'react';
import type { StoreState } from '#reducers/index';

export type RouteParams = Readonly<Record<string, string>>;

/** A page's line in the main menu. */
export interface MenuEntry {
  /** A Material icon. */
  readonly icon: string;
  readonly size?: 'small' | 'medium' | 'big';
  /** Some room above it. */
  readonly separator?: boolean;
  /** Whether the page can be opened now. */
  readonly isAvailable?: (state: StoreState) => boolean;
}

/** A page of the application and the addresses at which it is shown. */
export interface RouteRecord {
  /** By this name workflows and menus navigate. */
  readonly name: string;
  /** One pattern or several: "patient/:mode?" has a part that may be missing. */
  readonly route: string | readonly string[];
  readonly title: string;
  /** Somebody's question, over once it is left: the page that comes next takes its place in the window's history. */
  readonly isQuestion?: boolean;
  /** Without it the main menu doesn't list the page. */
  readonly menu?: MenuEntry;
  /** Loads the page; its code comes when it is first shown. */
  page(): Promise<{ readonly default: ComponentType<{ readonly params: RouteParams }> }>;
}

/** The page on the screen. `done` tells the navigation how its first rendering went. */
export interface ShownPage {
  readonly route: RouteRecord;
  readonly params: RouteParams;
  /** What stands behind the address of the application, "#/…". */
  readonly address: string;
  readonly Page: ComponentType<{ readonly params: RouteParams }>;
  done(failure?: unknown): void;
}

export interface RouterOptions {
  readonly routes: readonly RouteRecord[];
  /** Shown for an address that is none of ours. */
  readonly notFound: RouteRecord;
  /** Runs before every change; the earlier page is missing at the first. */
  readonly beforeEach: (next: RouteRecord, earlier: RouteRecord | undefined) => void;
  readonly onSuccess: (route: RouteRecord, pattern: string) => void;
}

interface Target {
  readonly route: RouteRecord;
  readonly pattern: string;
  readonly params: RouteParams;
}

const patternsOf = ({ route }: RouteRecord): readonly string[] => (typeof route === 'string' ? [route] : route);
const partsOf = (path: string): string[] => path.split('/').filter(Boolean);

/** What the address gives to the pattern's parameters, or nothing when it is another page's. */
function match(pattern: string, address: readonly string[]): RouteParams | undefined {
  const parts = partsOf(pattern);
  if (address.length > parts.length) return undefined;
  const params: Record<string, string> = {};
  for (const [index, part] of parts.entries()) {
    const value = address[index];
    if (!part.startsWith(':')) {
      if (part !== value) return undefined;
    } else if (value !== undefined) params[part.replace(/^:|\?$/g, '')] = decodeURIComponent(value);
    else if (!part.endsWith('?')) return undefined;
  }
  return params;
}

/** The address of a page. Parameters stand in the order of the pattern, up to the first missing one. */
function addressOf(pattern: string, params: Readonly<Record<string, unknown>>): string {
  const address: string[] = [];
  for (const part of partsOf(pattern)) {
    const value = part.startsWith(':') ? params[part.replace(/^:|\?$/g, '')] : part;
    if (value === undefined || value === null || value === '') break;
    address.push(encodeURIComponent(String(value)));
  }
  return `#/${address.join('/')}`;
}

let options: RouterOptions | undefined;
let shown: ShownPage | undefined;
let latest = 0;
const listeners = new Set<() => void>();

/** How many pages of ours lie before this one in the window's history. */
const depth = (): number => Number((history.state as { depth?: number } | null)?.depth ?? 0);

function find(hash: string): Target {
  const address = partsOf(hash.replace(/^#/, ''));
  for (const route of options?.routes ?? []) {
    for (const pattern of patternsOf(route)) {
      const params = match(pattern, address);
      if (params) return { route, pattern, params };
    }
  }
  const { notFound: route } = options as RouterOptions;
  return { route, pattern: '', params: {} };
}

/** Answers whether the page is shown now: false when another navigation overtook this one. */
async function show({ route, pattern, params }: Target, enterAddress: (earlier?: RouteRecord) => void): Promise<boolean> {
  latest += 1;
  const number = latest;
  const { default: Page } = await route.page();
  if (number !== latest) return false;
  options?.beforeEach(route, shown?.route);
  enterAddress(shown?.route);
  await new Promise<void>((resolve, reject) => {
    const done = (failure?: unknown) => (failure === undefined ? resolve() : reject(failure));
    shown = { route, params, address: location.hash || '#/', Page, done };
    for (const listener of listeners) listener();
  });
  if (number !== latest) return false;
  options?.onSuccess(route, pattern);
  return true;
}

/**
 * Goes to a page by its name; parameters are given as they are. Ends when the page is on the screen, with true, or with false
 * when the user went elsewhere meanwhile. Fails when there is no such page or it can't be loaded; the earlier one then stays.
 * Saves nothing: workflows and views ask for `SER_NAVIGATE_TO`, which does.
 */
export async function navigateToRoute(name: string, params: Readonly<Record<string, unknown>> = {}): Promise<boolean> {
  const route = options?.routes.find((each) => each.name === name);
  // The longest pattern has a place for every parameter.
  const pattern = route && patternsOf(route).toSorted((one, other) => other.length - one.length)[0];
  if (!route || pattern === undefined) throw new Error(`there is no page "${name}"`);
  const address = addressOf(pattern, params);
  return show({ route, pattern, params: match(pattern, partsOf(address.slice(1))) ?? {} }, (earlier) => {
    if (address === location.hash) return;
    if (earlier?.isQuestion) history.replaceState(history.state, '', address);
    else history.pushState({ depth: depth() + 1 }, '', address);
  });
}

export const hasRoute = (name: string): boolean => Boolean(options?.routes.some((route) => route.name === name));

/** The pages of the main menu, in its order. */
export const menuRoutes = (state: StoreState): readonly RouteRecord[] =>
  options?.routes.filter(({ menu }) => menu && (menu.isAvailable?.(state) ?? true)) ?? [];

/** One page back. */
export function navigateBack(): void {
  if (depth() > 0) history.back();
}

export const shownPage = (): ShownPage | undefined => shown;

export function subscribeRouter(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Shows the page of the window's address and follows it from now on. Ends when that first page is on the screen. */
export function startRouter(given: RouterOptions, signal?: AbortSignal): Promise<void> {
  options = given;
  shown = undefined;
  const followAddress = async () => {
    const earlier = shown;
    try {
      await show(find(location.hash), () => {});
    } catch (error) {
      console.error('the page can not be shown', error);
      if (earlier) history.replaceState(history.state, '', earlier.address);
      else await show({ route: given.notFound, pattern: '', params: { failed: 'true' } }, () => {});
    }
  };
  window.addEventListener('hashchange', () => void followAddress(), signal && { signal });
  return followAddress();
}
