import type { DekurzJSON, StoredFieldValue } from 'shared/entry-json';
import type { PrinterProfile } from 'shared/print';

const field = (value: unknown): StoredFieldValue => ({
  value: String(value ?? ''),
  props: typeof value === 'string' || value === undefined || value === null ? {} : { propValue: value },
});

const members = ['printId', 'profileId', 'printerId', 'x', 'y', 'copies', 'compact', 'eco', 'fontSize', '_delete'] as const;

/** With `_delete` the profile goes. */
export interface ProfileChange extends PrinterProfile {
  readonly printId: string;
  readonly profileId: string;
  readonly _delete?: 0 | 1;
}

/** The settings document that sets printer profiles of an identity, each with the print that it is for. */
export function printerProfilesDocument(identity: string, profiles: readonly ProfileChange[]): DekurzJSON {
  const group = `g-${identity}`;
  const sections = profiles.map((profile, index) => ({
    id: index + 1,
    order: index + 1,
    props: { type: 'printer-profile', parent: group },
    value: Object.fromEntries(members.filter((name) => name in profile).map((name) => [name, field(profile[name])])),
  }));
  return { [group]: [{ id: group, order: 0, props: { type: group }, value: {} }], 'printer-profile': sections };
}

/** The settings document that shows or hides the calendar in the waiting room. */
export const calendarOnStackDocument = (isShown: boolean): DekurzJSON => ({
  a_calendar_prefs: [
    { id: 'a_calendar_prefs', order: 0, props: { type: 'a_calendar_prefs' }, value: { showCalendarOnStack: field(Number(isShown)) } },
  ],
});
