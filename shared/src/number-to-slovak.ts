import { isMissing, toNumber } from './clever-utils/texts.ts';

const words: { readonly [value: number]: string } = {
  0: 'nula',
  1: 'jeden',
  2: 'dva',
  3: 'tri',
  4: 'štyri',
  5: 'päť',
  6: 'šesť',
  7: 'sedem',
  8: 'osem',
  9: 'deväť',
  10: 'desať',
  11: 'jedenásť',
  12: 'dvanásť',
  13: 'trinásť',
  14: 'štrnásť',
  15: 'pätnásť',
  16: 'šestnásť',
  17: 'sedemnásť',
  18: 'osemnásť',
  19: 'devätnásť',
  20: 'dvadsať',
  30: 'tridsať',
  40: 'štyridsať',
  50: 'päťdesiat',
  60: 'šesťdesiat',
  70: 'sedemdesiat',
  80: 'osemdesiat',
  90: 'deväťdesiat',
};

const largest = 2147483647;

/** The number in Slovak words; false when the value is no number. A text may use the decimal comma. */
export default function convertSk(value: number | string): string | false {
  const number = isMissing(value) ? Number.NaN : toNumber(value);
  if (Number.isNaN(number)) return false;
  if (Math.abs(number) > largest) throw new RangeError(`number out of range: ${value}`);
  if (number < 0) return `mínus ${convertSk(-number)}`;
  const [whole, decimals] = number.toLocaleString('en', { useGrouping: false, maximumFractionDigits: 20 }).split('.');
  const spoken = wholeWords(Number(whole), 0);
  return decimals ? `${spoken} celé ${decimalWords(decimals)}` : spoken;
}

/** Up to three decimals are read as one number after their leading zeros, more digit by digit. */
function decimalWords(decimals: string): string {
  const zeros = decimals.length - decimals.replace(/^0+/, '').length;
  const rest = Number(decimals) < 1000 ? [Number(decimals)] : Array.from(decimals.slice(zeros), Number);
  return [...Array(zeros).fill(0), ...rest].map((part) => wholeWords(part, 0)).join(' ');
}

/** `depth` tells how far inside a longer number the part stands: "jednosto" alone, "tisíc sto" within. */
function wholeWords(n: number, depth: number): string {
  if (n < 21) return words[n] ?? '';
  if (n < 100) return (words[n - (n % 10)] ?? '') + (n % 10 ? wholeWords(n % 10, depth + 1) : '');
  if (n < 1000) {
    const hundreds = Math.floor(n / 100);
    const prefix = hundreds === 1 ? (depth ? '' : 'jedno') : hundreds === 2 ? 'dve' : words[hundreds];
    return `${prefix}sto${n % 100 ? wholeWords(n % 100, depth + 1) : ''}`;
  }
  const scale = n >= 1e9 ? 1e9 : n >= 1e6 ? 1e6 : 1000;
  const count = Math.floor(n / scale);
  const rest = n % scale;
  return countedScale(count, scale, depth + 1) + (rest ? ` ${wholeWords(rest, depth + 1)}` : '');
}

function countedScale(count: number, scale: number, depth: number): string {
  const isFew = count >= 2 && count <= 4;
  let spoken = wholeWords(count, depth);
  if (count === 1) spoken = depth > 1 ? '' : scale === 1e9 ? 'jedna' : 'jeden';
  if (count === 2 && scale !== 1e6) spoken = 'dve';
  if (scale === 1000) return `${spoken}tisíc`;
  const name =
    scale === 1e6 ? (count === 1 ? 'milión' : isFew ? 'milióny' : 'miliónov') : count === 1 ? 'miliarda' : isFew ? 'miliardy' : 'miliárd';
  return `${spoken} ${name}`.trimStart();
}
