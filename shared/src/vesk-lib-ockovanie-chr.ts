type Range = readonly [start: Date, end: Date];

/** The influenza season of a date's month: from the first of September to the last of March. */
export function aktualneObdobie(date: Date): Range | false {
  const month = date.getMonth();
  if (month >= 3 && month < 8) return false;
  const year = month < 3 ? date.getFullYear() - 1 : date.getFullYear();
  return [new Date(year, 8, 1), new Date(year + 1, 2, 31)];
}

/** How much a patient of an age needs the vaccination against influenza: 3 the most, 1 when he has it, false not at all. */
export function dolezitostOckovaniaChr(age: number, last: Date | null, now = new Date()): false | 1 | 2 | 3 {
  const season = aktualneObdobie(now);
  if (!last) return age >= 59 && (season ? 3 : 2);
  if (!season) return 2;
  const [start, end] = season;
  return now > end || (last >= start && last <= end) ? 1 : 3;
}
