import type { DekurzJSON, DekurzSectionRecord } from './entry-json.ts';

/** Given to the patient, prescribed to him as a drug, or as an aid. */
const SECTIONS = ['pl', 'r', 'pp'] as const;

const propsOf = ({ value }: DekurzSectionRecord) => value?.id?.props as Readonly<Record<string, unknown>> | undefined;

/** When a patient last had each drug, food and aid: "liek/12345" → the time of the entry. */
export function calculatePatientBilance(
  entries: Iterable<{ readonly time: string; readonly data?: DekurzJSON | null | undefined }>,
): Readonly<Record<string, string>> {
  const latest: Record<string, string> = {};
  for (const { time, data } of entries) {
    for (const section of SECTIONS.flatMap((code) => data?.[code] ?? [])) {
      const { id, idClassid } = propsOf(section) ?? {};
      const key = `${idClassid || 'liek'}/${id}`;
      if (id && time > (latest[key] ?? '')) latest[key] = time;
    }
  }
  return latest;
}
