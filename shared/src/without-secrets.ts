const SECRET = /pass|secret|token/i;

/** A copy of the data without passwords, keys and logins, at any depth: for everything that shows or stores data for support. */
export function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null || value instanceof Date) return value;
  const members = Object.entries(value).filter(([name]) => !SECRET.test(name));
  return Object.fromEntries(members.map(([name, member]) => [name, withoutSecrets(member)]));
}

/** Data stand in quotes: what was typed or searched, names of files, members of records. Only the names of members stay. */
const DATA = /"(?:\\.|[^"\\\n])*"(:(?=\S))?/g;

/** What else logs say of patients, and what stands there instead. */
const PATIENTS: readonly (readonly [RegExp, string])[] = [
  // Users give documents and their folders the names of patients. The longest path of a system is enough.
  [
    /(?:\b[a-z]:)?[\\/][^\n'"]{0,400}?(\.(?:pdf|jpe?g|png|gif|bmp|tiff?|heic|dcm|docx?|xlsx?|pptx?|od[tsp]|rtf|txt|csv|xml|html?|eml|msg|zip|7z|rar|asice|p7[sm]|webp|mp4|mov|avi|gdt|hl7|scp))\b/gi,
    '…$1',
  ],
  [/(?<!\w)'[^'\n]*'/g, "'…'"],
  // What users read tells them which patient it is about.
  [/(?<=[Pp]acient\p{Ll}* )\p{Lu}[\p{L}.-]*(?: \p{Lu}[\p{L}.-]*)*/gu, '…'],
  // A search holds names, a login a token.
  [/(?<=[^\s"'<>])\?(?=[\w%])[^\s"'<>]+/g, '?…'],
  [/\b(mailto|tel):[^\s"'<>]+/gi, '$1:…'],
  [/[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}\b/gi, '…'],
  [/(?:\+|\b00)\d(?: ?\d){8,13}\b/g, '…'],
  // Six digits, perhaps a slash, three or four more: a birth number or a telephone, or something that looks like one.
  [/(?<!\d)\d{6}(?:\/|%2F)?\d{3,4}(?!\d)/gi, '…'],
];

/** Lines of a log without what may tell who a patient is. */
export const withoutPatients = (text: string): string =>
  PATIENTS.reduce(
    (rest, [pattern, replacement]) => rest.replace(pattern, replacement),
    text.replace(DATA, (data, isName) => (isName ? data : '"…"')),
  );
