import { customAlphabet } from 'nanoid';

const LETTERS = 'abcdefghijklmnopqrstuvwxyz';
const first = customAlphabet(LETTERS, 1);
const rest = customAlphabet(`0123456789${LETTERS}${LETTERS.toUpperCase()}`, 20);

/**
 * The id of a new record. Keys, tags and element ids are built from ids: it begins with a small letter and holds no sign,
 * so it is never mistaken for a temporary id ("p-…", "hr-…") or split at "_" or "|".
 */
export const newId = (): string => first() + rest();
