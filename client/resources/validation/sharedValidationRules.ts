import { analyzePatientCode } from 'shared/clever-utils/patient-codes';

// Rules that forms share. Each answers whether a value passes; what is missing passes, unless the rule is about that.

type Value = string | null | undefined;

export const isFilled = (value: unknown): boolean => String(value ?? '').trim() !== '';
export const limitedLength =
  (min?: number, max?: number) =>
  (value: Value): boolean =>
    value === null || value === undefined || (value.length >= (min ?? 0) && value.length <= (max ?? Number.POSITIVE_INFINITY));
export const isInt = (value: Value): boolean => /^\d*$/.test(value ?? '');
/** Up to three places after a comma, as numbers are written here. */
export const isReal = (value: Value): boolean => /^(?:-?\d*(?:,\d{1,3})?)$/.test(value ?? '');
export const isPatientCode = (value: Value): boolean => !value || !analyzePatientCode(value).error;
export const onlyLetters =
  (maxLength: number) =>
  (value: Value): boolean =>
    !value?.trim() || (/^\w+$/.test(value) && value.length <= maxLength);
export const isAlphanumericOrMinus = (value: Value): boolean => !value || /^[A-Z0-9-]+$/.test(value);

/** The rules of a field in their order; a later one counts only when those before it hold. */
export type FieldRules<V> = readonly (readonly [message: string, passes: (value: V) => boolean])[];

/** What is wrong with a value, in words for the user. */
export const firstProblem = <V>(value: V, rules: FieldRules<V>): string | undefined => rules.find(([, passes]) => !passes(value))?.[0];
