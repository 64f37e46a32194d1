import { getVeskSections } from 'zavuvavez/vesk-setup';

/** The codes of the sections that the user names by code or by what he types for them in the editor. */
export function codesOf(names: unknown): ReadonlySet<string> {
  const wanted = String(names || '')
    .split(',')
    .map((name) => name.trim().toLowerCase());
  const types = getVeskSections().filter(({ code, shortcut }) => wanted.includes(code) || wanted.includes(shortcut.toLowerCase()));
  return new Set(types.map(({ code }) => code));
}

/**
 * What doesn't go along with a paper that the patient takes, or gets by e-mail: notes for other doctors, messages, and where his relatives
 * are found. It may come to the other of two separated parents, or to a school.
 */
export const withheld: ReadonlySet<string> = new Set(['p-intern', 'link', 'sprava', 'ko']);
