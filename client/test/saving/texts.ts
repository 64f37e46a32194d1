import type { HrDocument } from 'shared/records';

/** A free text as an entry holds it. */
export const sections = (text: string): HrDocument['data'] => ({
  t: [{ id: 1, order: 0, props: { type: 't' }, value: { t: { value: text, props: {} } } }],
});

/** The free text of a stored entry. */
export const textOf = (entry: Partial<HrDocument> | undefined): string => entry?.data?.t?.[0]?.value.t?.value.replace(/<br>$/, '') ?? '';
