/** How a device program writes its files. */
export type CodePage = 'utf-8' | 'windows-1250' | 'windows-1252' | 'cp852';

const CP852 =
  'ÇüéâäůćçłëŐőîŹÄĆÉĹĺôöĽľŚśÖÜŤťŁ×čáíóúĄąŽžĘę¬źČş«»░▒▓│┤ÁÂĚŞ╣║╗╝Żż┐└┴┬├─┼Ăă╚╔╩╦╠═╬¤đĐĎËďŇÍÎě┘┌█▄ŢŮ▀ÓßÔŃńňŠšŔÚŕŰýÝţ´\u00ad˝˛ˇ˘§÷¸°¨˙űŘř■\u00a0';

/** The letters of the bytes from 128 on. */
const upperHalf = (page: CodePage): string =>
  page === 'cp852' ? CP852 : new TextDecoder(page).decode(Uint8Array.from({ length: 128 }, (_, index) => index + 128));

export function decode(bytes: Uint8Array, page: CodePage): string {
  if (page !== 'cp852') return new TextDecoder(page).decode(bytes);
  return Array.from(bytes, (byte) => (byte < 128 ? String.fromCharCode(byte) : CP852[byte - 128])).join('');
}

/** A letter that the page lacks becomes "?". */
export function encode(text: string, page: CodePage): Buffer {
  if (page === 'utf-8') return Buffer.from(text);
  const letters = upperHalf(page);
  const byteOf = (letter: string) => {
    const code = letter.codePointAt(0) ?? 0;
    const place = letters.indexOf(letter);
    return code < 128 ? code : place < 0 ? 0x3f : place + 128;
  };
  return Buffer.from(Array.from(text, byteOf));
}
