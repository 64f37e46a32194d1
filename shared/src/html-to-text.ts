/** Block elements that the entry editor drops, but for the ends of their lines. */
export const FRAMES =
  'div|section|article|aside|header|footer|main|nav|address|center|form|fieldset|legend|details|summary|fig(?:ure|caption)|dd|dt';

const CHARACTERS: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', nbsp: '\u00a0', '#13': '\r' };
/** A text whose signs are written as markup needs them. */
export const readSigns = (text: string): string =>
  text.replace(/&(amp|lt|gt|quot|nbsp|#13);/g, (_, name: string) => CHARACTERS[name] as string);

/**
 * Where a block begins or ends: "5" and "3" in two cells are no 53. A run of blanks is gone through once, from its beginning, and so are all
 * runs below: long ones would hold up the page.
 */
const blockEdges = new RegExp(
  `(?<!\\s)\\s*(?:</?(?:${FRAMES}|p|pre|blockquote|[uod]l|li|h[1-6]|table|hr|caption|t(?:head|body|foot|r|h|d))(?:\\s[^<>]*)?>\\s*)+`,
  'gi',
);

const raisedSigns: Readonly<Record<string, string>> = { '+': '⁺', '-': '⁻', '−': '⁻', 1: '¹', 2: '²', 3: '³' };
const raisedSign = (sign: string): string => raisedSigns[sign] ?? String.fromCharCode(0x2070 + Number(sign));
/** Exponents as signs of their own: without its formatting 10<sup>9</sup> would be read as 109. Some pages raise them by style alone. */
export const raiseExponents = (html: string): string =>
  html.replace(/<(sup|span|font)(\s[^<>]*)?>\s*([-+−]?\d+|[-+−])\s*<\/\1\s*>/gi, (part, name: string, attributes = '', signs: string) =>
    name.toLowerCase() === 'sup' || /vertical-align:\s*super/i.test(attributes) ? signs.replace(/./g, raisedSign) : part,
  );

/** Markup whose lines and blocks are one line. A line break keeps two words apart; the one that browsers leave at the end says nothing. */
export const onOneLine = (html: string): string =>
  raiseExponents(html)
    .replace(/(?<!<br\s*\/?>)(?:<br\s*\/?>)+$/i, '')
    .replace(blockEdges, (edges, at: number, all: string) => (at === 0 || at + edges.length === all.length ? '' : ' '))
    .replace(/<br\s*\/?>/gi, ' ');

/** The text that stored markup shows. What others have written passes the cleaner instead, which knows its signs from its tags. */
export const storedText = (html: string): string => readSigns(onOneLine(html).replace(/<[^<>]*>/g, ''));
