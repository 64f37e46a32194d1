import type { PlannedVv } from 'shared/requests/appointments';

/** What is left of the packages of services that a patient has bought. */
export type PackageLog = Readonly<Record<string, { readonly vvMap: Readonly<Record<string, { readonly count: number }>> }>>;

const MOST = 3;

/** How many of the performances are paid and not used up, and for how many the patient has an appointment. */
export function describePackages(log: PackageLog = {}, planned: PlannedVv = {}): { readonly text: string; readonly title: string } {
  const left: Record<string, number> = {};
  for (const { vvMap } of Object.values(log)) for (const [code, { count }] of Object.entries(vvMap)) left[code] = (left[code] ?? 0) + count;
  const rows = Object.entries(left)
    .slice(0, MOST)
    .map(([code, count]) => ({ code, count, booked: planned[code]?.count ?? 0, name: planned[code]?.title }));
  return {
    text: rows.map(({ code, count, booked }) => `${code}: ${count}/${booked}`).join('; '),
    title: rows
      .map(({ code, count, booked, name }) => `Výkon ${code}${name ? ` (${name})` : ''}: Nevyčerpané ${count}, Naplánované: ${booked}`)
      .join('\n'),
  };
}
