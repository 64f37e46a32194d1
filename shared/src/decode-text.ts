declare const TextDecoder: new (name: string, options?: { readonly fatal: boolean }) => { decode(content: Uint8Array): string };

/** Programs of this region write their texts in their own code page. */
export function decodeText(content: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content);
  } catch {
    return new TextDecoder('windows-1250').decode(content);
  }
}
