import { code128, drawingSVG } from 'bwip-js/browser';

/** A text as bars that readers know. Texts that have no such form give none. */
export function barcode(text: string): Element | undefined {
  if (!/^[\x20-\x7e]+$/.test(text)) return undefined;
  const svg = code128({ bcid: 'code128', text, height: 9, includetext: false }, drawingSVG());
  return new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement;
}
