import { callingCodes, codesEU } from '../country-codes.ts';
import { billTo, type CharakterPat, charakterPat, typIdDokladu } from '../cs/care.ts';

type Text = string | null | undefined;

/** What a patient's code says of him. */
export interface PatientCode {
  /** The code without its kind and country. */
  readonly code: string;
  readonly stat: string;
  readonly typ: CharakterPat | '';
  /** The country can't be read. */
  readonly error: boolean;
}

/** Payers of refugees from Ukraine. */
const isRefugeePayer = (payer: Text): boolean => Boolean(payer?.startsWith('8'));

function kindOf(code: string, country: string): Pick<PatientCode, 'code' | 'typ'> {
  if (country === 'SK') {
    if (code.startsWith('BE')) return { code: code.slice(2), typ: charakterPat.bezdomovec };
    if (code.startsWith('DO')) return { code: code.slice(2), typ: charakterPat.tmp };
    return { code, typ: charakterPat.normal };
  }
  if (codesEU.includes(country)) return { code, typ: charakterPat.eu };
  return { code, typ: callingCodes.has(country) ? charakterPat.cudzinec : charakterPat.nezaradeny };
}

/** Takes a patient's code apart: "BE" or "DO" before it and "-" with a country behind it. */
export function analyzePatientCode(text: Text, payer?: Text): PatientCode {
  if (!text) return { code: '', stat: '', typ: '', error: false };
  const hasCountry = text.at(-3) === '-';
  const code = hasCountry ? text.slice(0, -3) : text;
  const stat = isRefugeePayer(payer) ? 'UA' : hasCountry ? text.slice(-2).toUpperCase() : 'SK';
  if (!/\p{L}$/u.test(stat)) return { code, stat, typ: '', error: true };
  return { stat, error: false, ...kindOf(code, stat) };
}

/** Whether a text has the form of a patient's code. */
export const detectPatientCode = (text: string): boolean => /^[A-Z0-9]+(-[A-Z]{2})?$/.test(text) && /[\d-]/.test(text);

/** The code again, of its kind ("BE", "DO" or nothing), its own part and the country. */
export function buildPatientCode({ typ, code, stat }: { readonly typ: Text; readonly code: Text; readonly stat: Text }): string {
  const country = stat?.toUpperCase();
  return `${typ ?? ''}${code ?? ''}${country && country !== 'SK' ? `-${country}` : ''}`.toUpperCase();
}

/** The insurer behind a payer's code: its first two digits. False for none; codes of another kind stay as they are. */
export function billToZp(payer?: string | number | null): string | false | undefined {
  if (payer === undefined || payer === null || payer === '') return undefined;
  const text = String(payer);
  if (text === '0' || text === '?') return false;
  const insurer = text.slice(0, 2);
  return billTo.some(({ code }) => code === insurer) ? insurer : text;
}

/** The kind of an insured person, as batches for insurers name it. */
export function getCharakterPoistenca(code: Text, payer: Text): CharakterPat | '' {
  if (isRefugeePayer(payer)) return payer === '88' ? charakterPat.cudzinec : charakterPat.ut;
  return analyzePatientCode(code, payer).typ;
}

/** The payer's short name, and the kind of person unless it is the usual one: "DÔVERA EU poistenec". */
export function billToLabel(code: Text, payer: Text): string {
  const insurer = billToZp(payer);
  const label = billTo.find(({ zp }) => zp === insurer)?.short ?? 'samoplatca';
  const kind = getCharakterPoistenca(code, payer);
  if (label.startsWith('UA') || !kind || kind === charakterPat.normal) return label;
  return `${label} ${typIdDokladu.find(({ id }) => id === kind)?.v ?? '?'}`;
}

export const isEuPatient = (code: Text, payer: Text): boolean => getCharakterPoistenca(code, payer) === charakterPat.eu;

/** Whether the patient pays himself. */
export const jeSamoplatca = (payer: Text): boolean => !payer || payer === '0';
