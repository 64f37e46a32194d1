import type { StoredAppointment as Appointment } from 'shared/requests/appointments';

// An appointment that was made in an entry is told of twice: by the calendar, and by a section of the entry. Who is believed where
// they differ?
//
// - Who changes it in the calendar, in all that he says.
// - Who changes the section, in what is new there. The rest stands there as it did before he came, and the calendar knows better: a nurse
//   has moved the patient to ten, and the doctor writes a note beside the old time. When he changes the time too, his holds: it is later.
// - Who calls it off in the calendar, or gives its time to somebody else. Only another time in the section books the patient once more.
//
// What is new is told by what the section said last, which the appointment keeps. With `sync` the calendar changes the section, too.
// A page may then still show the entry as it was, so the appointment keeps what the section said before as well.
//
// What then stands in the entry is told by `client/sagas/apis/record-versions.ts`: where both have changed the same, its writer is asked.

/** What a section says of its appointment, by the names that these things have in the appointment. */
export type Said = Readonly<Record<string, unknown>>;

interface Memory {
  /** What the section says now. */
  readonly ofSection?: Said | undefined;
  /** What the section said until the calendar changed it, the oldest first. `until` is the version that the entry got by that. */
  readonly toldBefore?: readonly { readonly until: string; readonly ofSection?: Said | undefined }[];
}

/** Nobody writes on in an entry while its appointment is moved more often. */
const MOST_VERSIONS = 5;

/** What the appointment keeps of its section, whatever the calendar makes of the rest. */
export const memoryOf = ({ ofSection, toldBefore }: Appointment) => ({ ofSection, toldBefore }) as Memory;

/** The same when the calendar has changed the section, too: since the entry's version `until` it says `said`. */
export function memoryOfSynced(former: Appointment, said: Said, until: string): Memory {
  const { ofSection, toldBefore = [] } = memoryOf(former);
  if (isSame(said, ofSection)) return { ofSection, toldBefore };
  return { ofSection: said, toldBefore: [...toldBefore, { until, ofSection }].slice(-MOST_VERSIONS) };
}

/** The appointment once somebody has changed its section, to say `said`. He had the entry's version `entryMt` before him. */
export function believeEntry(appointment: Appointment | undefined, said: Said, entryMt: string | undefined): Said {
  const { ofSection, toldBefore = [] }: Memory = appointment ? memoryOf(appointment) : {};
  const outdated = toldBefore.find(({ until }) => Date.parse(entryMt ?? '') < Date.parse(until));
  const before = (outdated ? outdated.ofSection : ofSection) ?? {};
  const isNew = (name: string) => !isSame(said[name], before[name]);
  const isBelieved = (name: string) => {
    if (name === 'start' || name === 'end') return isNew('start') || isNew('end'); // they change together
    return isNew(name) && !(name === 'title' && appointment?.customTitle);
  };
  const news = Object.fromEntries(Object.entries(said).filter(([name]) => isBelieved(name)));
  const memory: Memory = outdated
    ? { toldBefore: toldBefore.map((each) => (each === outdated ? { ...each, ofSection: said } : each)) }
    : { ofSection: said };
  return { ...appointment, ...news, ...memory };
}

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
