/** Words for yes and no, and for what isn't known. */
export const boolToString = (value: unknown, yes: string, no: string, missing: string): string =>
  value === null || value === undefined ? missing : value ? yes : no;
