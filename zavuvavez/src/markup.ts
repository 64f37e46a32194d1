/**
 * The one door through which the entry library reads markup. The text is parsed in a document of its own, never in the
 * page's: nothing in it runs or loads. Where there is no page, in a worker, `useMarkupDocument` brings the parser.
 */
let inert: Document | undefined;

export function useMarkupDocument(document: Document): void {
  inert = document;
}

/** An element that holds the parsed markup. */
export function parseMarkup(html: string): HTMLElement {
  inert ??= document.implementation.createHTMLDocument('');
  const wrapper = inert.createElement('div');
  wrapper.innerHTML = html;
  return wrapper;
}

/** The element of a text that holds exactly one. */
export function parseElement(html: string): HTMLElement {
  const element = parseMarkup(html).firstElementChild;
  if (!element) throw new Error('The markup holds no element');
  return element as HTMLElement;
}
