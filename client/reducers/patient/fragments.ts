import { formatDate } from 'shared/dates';
import { escapeHtml } from 'shared/escape-html';
import type { PatientRecord } from 'shared/records';
import { globalState } from '#libs/store';
import { selCurrentPatientSessionsItemsNotDeleted } from '#reducers/patient/selectors';

// What dialogs show of the records that a question is about.

const row = (label: string, value: string, rowClass = 'row', labelClass = 'col s5') =>
  `<div class="${rowClass} no-margin"><div class="${labelClass}">${escapeHtml(label)}</div><div class="col s7">${escapeHtml(value)}</div></div>`;

const patientLabels = {
  firstName: 'Meno',
  lastName: 'Priezvisko',
  rc: 'Rodné číslo',
  code: 'Identifikátor pacienta/IČP',
  birthDate: 'Dátum narodenia',
} as const;

/** Name, numbers and birthday, as far as they are known. */
export function renderPatientCard(patient: PatientRecord): string {
  const rows = Object.entries(patientLabels).map(([name, label]) => {
    const value = patient[name as keyof typeof patientLabels];
    const text = value instanceof Date ? formatDate(value, 'DD.MM.YYYY') : value;
    return text ? row(label, text, 'row', 'col s5 bold') : '';
  });
  return rows.join('');
}

/** Time and summary of some entries of the open patient, in history order. */
export function renderHrList(storeKeys: readonly string[], state = globalState()): string {
  const chosen = [...selCurrentPatientSessionsItemsNotDeleted(state)].filter(([key]) => storeKeys.includes(key));
  const rows = chosen.map(([, { time, summary }]) => row(formatDate(new Date(time), 'DD.MM.YYYY HH:mm'), summary));
  return row('Čas', 'Zhrnutie', 'row bold') + rows.join('');
}
