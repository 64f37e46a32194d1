/** Amounts per unit, as typed; the unit given last wins. */
export interface DurationParts {
  operation: 1;
  seconds: number;
  minutes: number;
  hours: number;
  days: number;
  weeks: number;
  months: number;
  years: number;
}

type DurationUnit = Exclude<keyof DurationParts, 'operation'>;

/** The words of each unit. Of a word that stands under two units the later one wins: a Slovak "m" is a month. */
export type UnitWords = { readonly [unit in DurationUnit]: string };

export const MAP_SK: UnitWords = {
  hours: 'h hod hodín hodin hodiny hodina hodinu',
  minutes: 'm min minútu minutu minút minut minúta minuta',
  seconds: 's sekunda sekundu sekúnd sekund',
  years: 'r rok roky rokov',
  months: 'm mes mesiac mesiacov mesiace',
  weeks: 't týždeň tyzden týždňov tyzdnov týždne tyzdne',
  days: 'd den deň dní dni dňov dnov',
};

export const MAP_EN: UnitWords = {
  hours: 'h hr hrs hour hours',
  minutes: 'm min mins minute minutes',
  seconds: 's sec secs second seconds',
  years: 'y yr yrs year years',
  months: 'mon mth mths month months',
  weeks: 'w week weeks',
  days: 'd day days',
};

const lookups = new WeakMap<UnitWords, Map<string, DurationUnit>>();

function lookupOf(map: UnitWords): Map<string, DurationUnit> {
  let lookup = lookups.get(map);
  if (!lookup) {
    const units = Object.entries(map) as [DurationUnit, string][];
    lookup = new Map(units.flatMap(([unit, words]) => words.split(' ').map((word): [string, DurationUnit] => [word, unit])));
    lookups.set(map, lookup);
  }
  return lookup;
}

/**
 * Reads a duration: "+3" (days), "2 t", "1 rok 2 mes", "30 min". A text with a word that is no unit gives NaN, an amount
 * that is only a sign an amount of NaN; `durationFromString` refuses both.
 */
export default function stringToDuration(text: string, map: UnitWords = MAP_SK): DurationParts | number {
  const lookup = lookupOf(map);
  const parts: DurationParts = { operation: 1, seconds: 0, minutes: 0, hours: 0, days: 0, weeks: 0, months: 0, years: 0 };
  const typed = text.trim();
  if (/^[+-]\d+$/.test(typed)) return { ...parts, days: Number(typed) };
  for (const [, amount, word = ''] of typed.matchAll(/([+-]?\d*)\s*(\S+)\s*/g)) {
    const unit = lookup.get(word.toLowerCase());
    if (!unit) return Number.NaN;
    parts[unit] = amount ? Number(amount) : 1;
  }
  return parts;
}

/** The duration that a text names, or false when any of it can't be read. */
export function durationFromString(text: string, map: UnitWords = MAP_SK): DurationParts | false {
  const parts = stringToDuration(text, map);
  return typeof parts === 'object' && Object.values(parts).every(Number.isFinite) ? parts : false;
}
