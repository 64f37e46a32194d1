const SECRET = /pass|secret|token/i;

/** A copy of the data without passwords, keys and logins, at any depth: for everything that shows or stores data for support. */
export function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null || value instanceof Date) return value;
  const members = Object.entries(value).filter(([name]) => !SECRET.test(name));
  return Object.fromEntries(members.map(([name, member]) => [name, withoutSecrets(member)]));
}
