import semver from 'semver';
import { isRecord } from './is-record.ts';

/**
 * Whether a program, given by name and version, lacks what an installer in a data server's list would bring. Undefined when the list
 * doesn't say for which versions it is.
 */
export function isOutdated(program: string, installer: unknown): boolean | undefined {
  const { ver, semver: current = `>=${ver}` } = isRecord(installer) ? installer : {};
  if (typeof current !== 'string' || !semver.validRange(current)) return undefined;
  return !semver.satisfies(program.split(' ').at(-1) ?? '', current);
}
