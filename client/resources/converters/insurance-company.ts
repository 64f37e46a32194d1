const words: Readonly<Record<string, string>> = { 0: 'bez', 1: 'priamo', 2: 'bez' };

/** Who pays, where no insurer does; the insurer's code stays. */
export const insuranceCompany = (code: string | number | null | undefined): string => words[code || 0] ?? String(code);
