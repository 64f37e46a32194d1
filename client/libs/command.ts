/** One command for the running UI page, as it travels on the channel `vesk-cmd`. */
export interface Command {
  /** The name, and after each "@" an argument. */
  readonly cmd: string;
  readonly payload: Readonly<Record<string, unknown>>;
}

/** What outside programs put into `b64`. */
interface Encoded {
  /** The identity that the command is for: its code, that of the care provider, a further id. */
  readonly l?: { readonly c?: string; readonly p?: string; readonly id?: string };
  readonly p?: Readonly<Record<string, unknown>>;
  readonly d?: unknown;
}

/** From what senders call a patient's data to the fields of the patient record; "_" takes the blanks out of the value. */
const mapP: Readonly<Record<string, string>> = {
  rc: '_rc',
  firstName: 'firstName',
  lastName: 'lastName',
  telephone: 'telephone',
  email: 'email',
};

/** The text of a base64 parameter in UTF-8. In an address "+" may have become a blank, or the URL form may stand there. */
function decodeUnicode(text: string): string {
  const binary = atob(text.replace(/[ -]/g, '+').replaceAll('_', '/'));
  return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(binary, (char) => char.charCodeAt(0)));
}

function toPatient(source: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const known = Object.entries(mapP).filter(([key]) => source[key]);
  return Object.fromEntries(
    known.map(([key, name]) => (name.startsWith('_') ? [name.slice(1), String(source[key]).replaceAll(' ', '')] : [name, source[key]])),
  );
}

function toPayload({ l = {}, p, d }: Encoded, cmd: string): Command['payload'] {
  const patient = p && toPatient(p);
  const params = {
    ...(d !== undefined && { followParams: d }),
    ...(cmd === 'open-patient@demographics' && { updatePatient: patient }),
  };
  return {
    identity: { id: [l.c, l.p].filter(Boolean).join('@'), ...(l.id && { ezid: l.id }) },
    ...(patient && { patient }),
    ...(Object.keys(params).length > 0 && { params }),
  };
}

/** Reads the command out of the query of the command page's address. */
export function readCommand(search: string): Command {
  const given = [...new URLSearchParams(search)].filter(([, value]) => value !== '');
  const { cmd, b64, ...others } = Object.fromEntries(given);
  if (!cmd) throw new Error('the parameter "cmd" is missing');
  if (!b64) return { cmd, payload: others };
  const encoded: unknown = JSON.parse(decodeUnicode(b64));
  if (typeof encoded !== 'object' || encoded === null) throw new Error('the parameter "b64" holds no record');
  return { cmd, payload: toPayload(encoded, cmd) };
}
