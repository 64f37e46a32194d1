const SECRET = /pass|secret|token/i;

/** A copy of the data without passwords, keys and logins, at any depth: for everything that shows or stores data for support. */
export function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null || value instanceof Date) return value;
  const members = Object.entries(value).filter(([name]) => !SECRET.test(name));
  return Object.fromEntries(members.map(([name, member]) => [name, withoutSecrets(member)]));
}

const BIRTH_NUMBER = /(?<!\d)\d{6}\/?\d{3,4}(?!\d)/g;
const QUERY = /(\/[^\s?"']*\?)[^\s"')]+/g;

/** A line of a log without what may name a patient: birth numbers, and what addresses ask for. */
export const withoutPersons = (text: string): string => text.replace(QUERY, '$1…').replace(BIRTH_NUMBER, '…');
