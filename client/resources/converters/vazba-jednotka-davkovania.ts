import type { CodeItem } from 'zavuvavez/erecept-ciselniky';
import { csLiekoveFormyJednotkyDavkVazba } from 'zavuvavez/erecept-ciselniky';

const unitsOfForm = (form: string | null | undefined) =>
  csLiekoveFormyJednotkyDavkVazba.filter(({ kodZakladnaLiekovaForma }) => kodZakladnaLiekovaForma === form);

/** The dosing units that go with a drug's basic form, by their label. Without a form there is only "none". */
export function vazbaJednotkaDavkovania(units: readonly CodeItem[], form: string | null | undefined): readonly CodeItem[] {
  const allowed = form ? unitsOfForm(form).map(({ kodJednotkaDavkovania }) => kodJednotkaDavkovania) : [''];
  return units.filter(({ id }) => allowed.includes(id)).toSorted((one, other) => one.label.localeCompare(other.label, 'sk'));
}

export const getDefaultOption = (form: string | null | undefined): string =>
  unitsOfForm(form).findLast((unit) => unit.default)?.kodJednotkaDavkovania ?? '';
