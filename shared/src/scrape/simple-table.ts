import { type Content, contentOf, elementsIn, type Wrap, type Wrapped } from './query.ts';

/** The cells of a table of an outside page, row by row. */
export const simpleTable = <E>(table: Wrapped<E>, wrap: Wrap<E>): readonly (readonly (Content & { readonly cell: E })[])[] =>
  elementsIn(table, 'tr').map((row) => elementsIn(wrap(row), 'th, td').map((cell) => ({ cell, ...contentOf(cell, wrap) })));
