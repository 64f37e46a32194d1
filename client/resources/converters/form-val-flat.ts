import type { ShownValue } from '#resources/converters/form-builder';

/** The values of a field in one line, each with its explanation. */
export const formValFlat = (values: readonly ShownValue[]): string =>
  values.map(({ display, hover }) => (display === hover ? display : `${display} - ${hover}`)).join(', ') || '\u00a0';
