import { decideOnVv, type SummaryRule } from './_rule-helper.ts';
import type { SummaryCollector } from './run.ts';

const CHECKS = ['H0004', 'H0004+EDU', 'H0003', 'H0003+EDU'];
const YEARLY = [{ every: { addN: 12, addUnit: 'months' }, severity: 3 }] as const;

/** Every association whose doctors have agreed on the yearly check with payers. */
export const associations = ['zvld', 'avls', 'zap', 'zdravita'];

interface Terms {
  readonly payer: string;
  readonly associations?: readonly string[];
}

interface Illness {
  /** The chip of the illness. */
  readonly key: string;
  readonly label: string;
  readonly diagnoses: readonly string[];
  readonly terms: readonly Terms[];
  /** The visit must have been for a diagnosis that the patient still has. */
  readonly tdActive?: true;
  /** Patients of other doctors' associations are shown, too, without a date. */
  readonly isAlwaysShown?: boolean;
}

/** The yearly check of patients whom a general practitioner follows for an illness. */
export function yearlyCheck({ key, label, diagnoses, terms, tdActive, isAlwaysShown }: Illness): SummaryCollector {
  const about = (payers: readonly string[], own: readonly string[]) => ({
    lekarZdruzenie: own,
    lekarStarostlivost: 'vseobecny',
    pacientZp: payers,
    td: diagnoses,
  });
  const checked = terms.map(
    ({ payer, associations: own = associations }): SummaryRule => ({
      chipTag: key,
      $testCtx: about([payer], own),
      $findRelevantHr: { vd: diagnoses, vv: payer === '24' ? ['10', ...CHECKS] : CHECKS, ...(tdActive && { tdActive }) },
      $pushItem: { label, $severityByNextDue: YEARLY },
      $exitOnSuccess: true,
    }),
  );
  const shown: SummaryRule = { chipTag: key, $testCtx: about(['25', '24', '27'], associations), $pushItem: { label } };
  return decideOnVv(isAlwaysShown ? [...checked, shown] : checked);
}
