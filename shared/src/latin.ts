import { toNumber } from './clever-utils/texts.ts';

/** Latin words of quantities, as prescriptions use them (in the accusative). The numbers between the tens are composed. */
const words: { readonly [value: number]: string } = {
  1: 'unam',
  2: 'duas',
  3: 'tres',
  4: 'quattuor',
  5: 'quinque',
  6: 'sex',
  7: 'septem',
  8: 'octo',
  9: 'novem',
  10: 'decem',
  11: 'undecim',
  12: 'duodecim',
  13: 'tredecim',
  14: 'quattuordecim',
  15: 'quindecim',
  16: 'sedecim',
  17: 'septendecim',
  18: 'duodeviginti',
  19: 'undeviginti',
  20: 'viginti',
  30: 'triginta',
  40: 'quadraginta',
  50: 'quinquaginta',
  60: 'sexaginta',
  70: 'septuaginta',
  80: 'octoginta',
  90: 'nonaginta',
  100: 'centum',
  200: 'duecenti',
  300: 'trecenti',
  400: 'quadringenti',
  500: 'quingenti',
  600: 'sescenti',
  700: 'septingenti',
  800: 'octogenti',
  900: 'nongenti',
  1000: 'mille',
};

const numerals = Object.entries({ M: 1000, CM: 900, D: 500, CD: 400, C: 100, XC: 90, L: 50, XL: 40, X: 10, IX: 9, V: 5, IV: 4, I: 1 });

const units: { readonly [unit: string]: string } = { mg: 'milligrammata', ml: 'milliliter', µg: 'microgrammata' };

/** A whole number in roman numerals. */
export function romanize(number: number): string {
  let rest = Math.floor(number);
  let roman = '';
  for (const [letters, value] of numerals) {
    for (; rest >= value; rest -= value) roman += letters;
  }
  return roman;
}

/** A quantity in Latin words; one that has none is shown as "?" and the number, so that nobody takes it for another. */
export function romanWords(value: number | string): string {
  const number = toNumber(value);
  if (!Number.isInteger(number) || number < 1 || number > 1100) return `?${value}`;
  if (number <= 100) return upToHundred(number);
  const hundreds = Math.min(number - (number % 100), 1000);
  return number === hundreds ? `${words[hundreds]}` : `${words[hundreds]} ${upToHundred(number - hundreds)}`;
}

function upToHundred(number: number): string {
  const unit = number % 10;
  const tens = number - unit;
  if (words[number]) return words[number];
  if (number === 22) return 'viginti duo';
  if (unit < 8) return `${words[tens]} ${words[unit]}`;
  return `${unit === 8 ? 'duode' : 'unde'}${words[tens + 10]}`;
}

const packing = /^\s*(?<name>\D*)(?<packs>\d+)x(?:\(\d+x)?(?<strength>[\d,]+)\s+(?<unit>[a-zµ]+)/;

/**
 * The supplement of a drug's name ("tbl flm 30x500 mg") in the Latin form of prescriptions, a plain number in Latin words.
 * False for any other text, and for a strength that words can't tell exactly, such as 2,5 mg.
 */
export function doplnokToRomanWords(value: number | string, count = 1, separator = '\n'): string | false {
  if (String(value).trim() !== '' && Number.isInteger(Number(value))) return romanWords(count * Number(value));
  const { name = '', packs, strength = '', unit = '' } = packing.exec(String(value))?.groups ?? {};
  if (!packs || !Number.isInteger(toNumber(strength))) return false;
  const total = count * Number(packs);
  return `(${units[unit] ?? '???'} ${romanWords(strength)})${separator}Emp.orig. No. ${romanize(total)} (${romanWords(total)}) ${name}`;
}
