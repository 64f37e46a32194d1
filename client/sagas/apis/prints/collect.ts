import { buildCsLekarId } from 'shared/cleverData';
import { fetchCodeSystemItems } from '#sagas/apis/md-codesystem';
import { Busy } from '#services/Busy';
import type { PrintSetup } from './descriptor.ts';
import type { FormData } from './form.ts';
import { getVzorHtml } from './helpers.ts';
import { consentAtEnd, readOptions } from './options.ts';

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

/** The consent that patients sign, as far as it is wanted and the practice has a template of it. */
export const consentIf = async (isWanted: unknown) => ({
  vzor: (isWanted && (await getVzorHtml('Informovaný súhlas pacienta'))) || '',
});
export const consent = (_data: FormData, setup: PrintSetup) => consentIf(readOptions([consentAtEnd], setup).informovanySuhlas);
