/** Elements of a page, as the usual libraries for outside pages wrap them. */
export interface Wrapped<E> {
  find(selector: string): Wrapped<E>;
  each(visit: (index: number, element: E) => void): unknown;
  html(): string | null | undefined;
  text(): string;
  attr(name: string): string | undefined;
}
export type Wrap<E> = (element: E) => Wrapped<E>;

/** What a cell of a table holds. */
export interface Content {
  readonly html: string;
  readonly text: string;
  /** Where its links lead. */
  readonly a: readonly (string | undefined)[];
}

export const elementsIn = <E>(within: Wrapped<E>, selector: string): readonly E[] => {
  const found: E[] = [];
  within.find(selector).each((_, element) => void found.push(element));
  return found;
};

export function contentOf<E>(element: E, wrap: Wrap<E>): Content {
  const cell = wrap(element);
  return { html: cell.html() ?? '', text: cell.text(), a: elementsIn(cell, 'a').map((link) => wrap(link).attr('href')) };
}
