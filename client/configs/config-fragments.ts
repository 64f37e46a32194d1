import type { DekurzJSON, StoredFieldValue } from 'shared/entry-json';

/** Where and how a print goes to paper. */
export interface PrinterProfile {
  readonly profileId: string;
  readonly printerId?: string | null;
  /** Millimetres by which the paper is moved to the right and down. */
  readonly x?: number | null;
  readonly y?: number | null;
  readonly copies?: number | null;
  readonly compact?: unknown;
  readonly eco?: unknown;
  readonly fontSize?: unknown;
}

const field = (value: unknown): StoredFieldValue => ({
  value: String(value ?? ''),
  props: typeof value === 'string' || value === undefined || value === null ? {} : { propValue: value },
});

const members = ['printId', 'profileId', 'printerId', 'x', 'y', 'copies', 'compact', 'eco', 'fontSize'] as const;

/** The settings document that sets printer profiles of an identity, each with the print that it is for. */
export function printerProfilesDocument(
  identity: string,
  profiles: readonly (PrinterProfile & { readonly printId: string })[],
): DekurzJSON {
  const group = `g-${identity}`;
  const sections = profiles.map((profile, index) => ({
    id: index + 1,
    order: index + 1,
    props: { type: 'printer-profile', parent: group },
    value: Object.fromEntries(members.filter((name) => name in profile).map((name) => [name, field(profile[name])])),
  }));
  return { [group]: [{ id: group, order: 0, props: { type: group }, value: {} }], 'printer-profile': sections };
}
