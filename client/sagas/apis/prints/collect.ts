import { buildCsLekarId } from 'shared/cleverData';
import { fetchCodeSystemItems } from '#sagas/apis/md-codesystem';
import { Busy } from '#services/Busy';
import type { FormData } from './form.ts';
import { getVzorHtml } from './helpers.ts';

// What several forms give their pages beside the options.

/** What the code list of doctors knows of those who recommended something in the entry. */
export async function recommendingDoctors({ s }: FormData) {
  const sections = Object.entries(s?.data ?? {}).flatMap(([code, list]) => (code === '_' ? [] : list));
  const doctors = sections.flatMap(({ value }) => {
    const { id, idPzs } = value.recommendedBy?.props ?? {};
    return id ? [buildCsLekarId(String(id), idPzs ? String(idPzs) : undefined)] : [];
  });
  Busy.on();
  try {
    return { m: await fetchCodeSystemItems(doctors) };
  } finally {
    Busy.off();
  }
}

/** The consent that patients sign, as far as the practice has a template of it. */
export const consent = async () => ({ vzor: (await getVzorHtml('Informovaný súhlas pacienta')) ?? '' });
