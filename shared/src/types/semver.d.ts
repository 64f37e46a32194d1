// The part of the version rules that is used; the package has no types of its own.

declare module 'semver' {
  const semver: {
    satisfies(version: string, range: string): boolean;
    validRange(range: string): string | null;
  };
  export default semver;
}
