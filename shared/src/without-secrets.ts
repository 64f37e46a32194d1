const SECRET = /pass|secret|token/i;

/** A copy of the data without passwords, keys and logins, at any depth: for everything that shows or stores data for support. */
export function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null || value instanceof Date) return value;
  const members = Object.entries(value).filter(([name]) => !SECRET.test(name));
  return Object.fromEntries(members.map(([name, member]) => [name, withoutSecrets(member)]));
}

/** Six digits, perhaps a slash, three or four more: a birth number, or something that looks like one. */
const BIRTH_NUMBERS = /(?<!\d)\d{6}(?:\/|%2F)?\d{3,4}(?!\d)/gi;
/** A search holds names, a login a token. */
const QUERIES = /(?<=[^\s"'<>])\?(?=[\w%])[^\s"'<>]+/g;

/** Users give documents and their folders the names of patients. The longest path of a system is enough. */
const DOCUMENTS =
  /(?:\b[a-z]:)?[\\/][^\n'"]{0,400}?(\.(?:pdf|jpe?g|png|gif|bmp|tiff?|heic|dcm|docx?|xlsx?|pptx?|od[tsp]|rtf|txt|csv|xml|html?|eml|msg|zip|asice|p7[sm]))\b/gi;

/** A text of a log without what may name a patient. */
export const withoutPatients = (text: string): string => text.replace(DOCUMENTS, '…$1').replace(BIRTH_NUMBERS, '…').replace(QUERIES, '?…');
