import { sectionsToJSON } from 'zavuvavez/data';
import type { SetupDefinition } from '#sagas/apis/prints/descriptor';

/** The settings of a print that only asks for the printer. */
export const printerOnly = (title: string): SetupDefinition => ({
  title,
  sections: [],
  value: sectionsToJSON([]),
  disableInsertSection: true,
  disableRemoveSection: true,
  disableMoveSection: true,
});
