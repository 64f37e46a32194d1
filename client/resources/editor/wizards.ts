import type { ComponentType } from 'react';
import type { SectionValues } from 'shared/entry-json';
import type { FieldModalDialog } from 'zavuvavez/fields/dialog';
import type { DialogProps } from '#services/dialogs';

/** What a wizard is opened with. */
export interface WizardModel {
  readonly field: FieldModalDialog;
  /** The values of the field's section. */
  readonly sectionData: SectionValues;
  readonly sectionProps: Readonly<Record<string, unknown>>;
}

type Wizard = ComponentType<DialogProps<WizardModel, object>>;

/** The dialogs in which fields are filled in, by the names that fields give them. Each loads when it is first opened. */
export const wizards = new Map<string, () => Promise<Wizard>>([
  ['MedicationSchedule', async () => (await import('#resources/editor/wizards/medication-schedule.tsx')).default],
  ['PomockaRepetetur', async () => (await import('#resources/editor/wizards/pomocka-repetetur.tsx')).default],
  ['SequenceDynamic', async () => (await import('#resources/editor/wizards/sequence-dynamic.tsx')).default],
  ['EdpnForm', async () => (await import('#resources/editor/wizards/edpn-form.tsx')).default],
  ['ZCovidForm', async () => (await import('#resources/editor/wizards/z-covid-form.tsx')).default],
]);
