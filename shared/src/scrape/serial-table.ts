import { type Content, contentOf, elementsIn, type Wrap, type Wrapped } from './query.ts';

/** The cells of a table of an outside page one after the other, for tables that are there for the layout alone. */
export const serialTable = <E>(table: Wrapped<E>, wrap: Wrap<E>): readonly (Content & { readonly td: E })[] =>
  elementsIn(table, 'tr').flatMap((row) => elementsIn(wrap(row), 'td').map((td) => ({ td, ...contentOf(td, wrap) })));
