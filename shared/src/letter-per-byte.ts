/** Bytes as a text of one letter each: so `btoa` takes them, and so attachments travel in messages. */
export function letterPerByte(bytes: Uint8Array): string {
  let text = '';
  // In pieces: a call takes only so many arguments.
  for (let start = 0; start < bytes.length; start += 8192) text += String.fromCharCode(...bytes.subarray(start, start + 8192));
  return text;
}
