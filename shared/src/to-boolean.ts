/** A setting as true or false, also when it is stored as text: "0", "false" and "null" are false, any other text is true. */
export default function toBoolean(value: unknown): boolean {
  try {
    return Boolean(JSON.parse(String(value).toLowerCase()));
  } catch {
    return Boolean(value);
  }
}
