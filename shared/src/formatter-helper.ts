import { leadingNumber } from './clever-utils/texts.ts';

/** An amount with two decimals and its currency; nothing when there is no amount to show. */
export function toCurrency(value: number | string | null | undefined, currency = 'EUR'): string | undefined {
  const amount = leadingNumber(value);
  return Number.isNaN(amount) ? undefined : `${amount.toFixed(2)} ${currency}`;
}

/** The variable symbol of a payment: the digits of a document number. */
export const vs = (text: string): string => text.replace(/\D/g, '');

/** A ticked or an empty box for printed forms, as HTML. */
export const checkboxEntity = (value: unknown): string => (value === 1 || value === 'áno' || value === 'x' ? '&#x2611; ' : '&#x2610; ');

/** What `adjustFontSize` needs of a page's document. */
interface Page {
  querySelectorAll(
    selector: string,
  ): Iterable<{ readonly className: string; readonly innerText?: string; readonly classList: { add(name: string): void } }>;
}

/**
 * Makes long texts of a printed form smaller. An element with a class such as "fontAdjust-100-200-300" gets the next
 * smaller font at each of the three lengths.
 */
export function adjustFontSize(page: Page): void {
  for (const element of page.querySelectorAll('[class^="fontAdjust"]')) {
    // biome-ignore lint/performance/useDomNodeTextContent: hidden texts and the blanks between tags take no room
    const length = element.innerText?.length ?? 0;
    for (const name of element.className.split(/\s+/).filter((part) => part.startsWith('fontAdjust'))) {
      const [a, b, c] = name.split('-').slice(1).map(Number);
      const size = length > (c ?? Infinity) ? 9 : length > (b ?? Infinity) ? 10 : length > (a ?? Infinity) ? 11 : undefined;
      if (size) element.classList.add(`smallerfont-${size}`);
    }
  }
}
