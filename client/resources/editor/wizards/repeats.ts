import { dateDifference, moveDate } from 'shared/dates';

// How long what is prescribed lasts, and how often it has to be prescribed again.

/** What is left of fractions such as 33 / 1,1 by the way computers count would take a day off. */
const withoutNoise = (value: number): number => Number(value.toPrecision(12));

/** On how many days out of all a drug is taken. Once, and as needed, tell nothing of that. */
const SHARES: Readonly<Record<string, number>> = {
  D: 1,
  D2: 5 / 7,
  OB: 1 / 2,
  '3D': 1 / 3,
  '1T': 1 / 7,
  '2T': 2 / 7,
  '3T': 3 / 7,
  M: 1 / 30,
};

interface Supply {
  /** Units in all packages. */
  readonly units: number;
  readonly dailyDose: number;
  readonly period: string;
}

/** Whole days; nothing when that can't be said. */
export function lastingDays({ units, dailyDose, period }: Supply): number | undefined {
  const days = Math.floor(withoutNoise(units / (dailyDose * (SHARES[period] ?? 0))));
  return Number.isFinite(days) ? days : undefined;
}

/** How often something that lasts so long is prescribed until a day. A day that is over is none. */
export function repeatsUntil(end: Date | null | undefined, lasting: number | undefined): number | undefined {
  const days = end ? dateDifference(end, new Date(), 'd') : -1;
  return days >= 0 && end && end > new Date() && lasting && lasting > 0 ? Math.max(1, Math.ceil(days / lasting)) : undefined;
}

export const daysAhead = (days: number): Date => moveDate(new Date(), days, 'd');
