import type { Section } from 'zavuvavez/sections';
import { getVeskSections, getVeskSectionsForAccountingDocument, getVeskSectionsForCase } from 'zavuvavez/vesk-setup';
import { sectionsForHrType } from '#configs/session-info';
import { globalState } from '#libs/store';
import { qvDispatchUiMessage } from '#libs/window-functions';
import { selCurrentUserSectionShortcutMap } from '#reducers/current-user';

/** Shown where an entry has them, but offered nowhere: nothing lets the user add files yet. */
const notOffered = ['pril'];

/** The section types by the type of the entry, with the user's shortcuts. Each view has its own: an editor binds them to itself. */
export function buildSectionSets(): (type: string) => readonly Section[] {
  const shortcuts = { ...selCurrentUserSectionShortcutMap(globalState()), qvDispatchUiMessage };
  const sets = {
    default: getVeskSections(shortcuts, true),
    'accounting-document': getVeskSectionsForAccountingDocument(shortcuts, true),
    case: getVeskSectionsForCase(shortcuts, true),
  };
  for (const section of Object.values(sets).flat()) if (notOffered.includes(section.code)) section.constraintNever = true;
  return (type) => sectionsForHrType<readonly Section[]>(type, sets);
}
