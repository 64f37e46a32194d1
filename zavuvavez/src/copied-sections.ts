import { letterPerByte } from 'shared/letter-per-byte';

/**
 * Copied parts of an entry travel on the clipboard as text: a prefix, then their markup in Base64. So they reach another
 * entry, in another window too, and other programs get one word instead of markup.
 */
const PASTE_PREFIX = '-vesk-';

export function packCopied(html: string): string {
  return PASTE_PREFIX + btoa(letterPerByte(new TextEncoder().encode(html)));
}

/** The markup in a clipboard text; nothing when the text is no copied part of an entry. */
export function unpackCopied(text: string): string | undefined {
  if (!text.startsWith(PASTE_PREFIX)) return undefined;
  try {
    const bytes = atob(text.slice(PASTE_PREFIX.length).trim());
    return new TextDecoder().decode(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0)));
  } catch {
    return undefined;
  }
}
