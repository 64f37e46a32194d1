/** The path of a program on the search path, or undefined. */
export function which(name: string): string | undefined;
/** A Chromium, Chrome or Edge: the one set in VESK_BROWSER, else on the search path, else in the usual places. */
export function findBrowser(set?: string): string | undefined;
export const SWITCHED_OFF: readonly string[];
