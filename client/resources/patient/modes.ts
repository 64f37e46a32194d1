import { patientModes } from 'shared/cs/entries';
import hotkeyMap, { type BindingName } from '#configs/hotkeyMap';
import type { PatientMode } from '#reducers/patient';

export interface ModeInfo {
  readonly name: PatientMode;
  readonly label: string;
  /** A Material icon. */
  readonly icon: string;
  readonly binding?: BindingName;
  /** Never chosen in the menu of modes, nor preferred. */
  readonly special?: boolean;
}

/** The views of the patient card. */
export const MODES: readonly ModeInfo[] = [
  { name: patientModes.MODE_SPLIT, label: 'História & vyšetrenie', icon: 'chrome_reader_mode', binding: 'pagePacientSplit' },
  { name: patientModes.MODE_SESSION, label: 'Vyšetrenie', icon: 'assignment', binding: 'pagePacientSession' },
  { name: patientModes.MODE_HISTORY, label: 'História', icon: 'history', binding: 'pagePacientHistory' },
  { name: patientModes.MODE_DEMOGRAPHICS, label: 'Údaje', icon: 'assignment_ind', binding: 'pagePacientDemographics' },
  { name: patientModes.MODE_COMMUNICATION, label: 'Komunikačný log', icon: 'message', binding: 'pagePacientLog' },
  {
    name: patientModes.MODE_REPORTING_PROPER,
    label: 'Výkazníctvo - bežné',
    icon: 'account_balance',
    binding: 'pagePacientReporting',
    special: true,
  },
  { name: patientModes.MODE_REPORTING_AMEND, label: 'Výkazníctvo - opravné', icon: 'account_balance', special: true },
  { name: patientModes.MODE_REPORTING_ADDITIVE, label: 'Výkazníctvo - aditívne', icon: 'account_balance', special: true },
];

export const offeredModes = MODES.filter(({ special }) => !special);

export const keysOf = ({ binding }: Pick<ModeInfo, 'binding'>): string | undefined => binding && (hotkeyMap[binding] as string);
