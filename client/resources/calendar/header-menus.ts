import type { MouseEvent } from 'react';
import { matchesKey } from 'shared/keys';
import type { SearchItem } from 'shared/search-result';
import { searchBarConfig } from '#configs/searchBarConfig';
import { dispatch, globalState } from '#libs/store';
import { asRow } from '#libs/user-action';
import { statusBarMessage } from '#reducers/app';
import {
  type AppointmentType,
  defaultsOfType,
  filterTypesByEditMode,
  redChangeDefaultPatient,
  redSetAppointmentSelectedCals,
  selAppointmentTypes,
  selCalendarEditMode,
  selDefaultAppoType,
  selForPatient,
} from '#reducers/appointments';
import { actionDropdown, type DropdownItem } from '#resources/components/action-dropdown';

const TYPES_HINT = 'Stlačte <kbd>Shift</kbd> pri výbere typu objednania pre automatickú filtráciu kalendárov';

/** Lets the user choose what the next appointments are for. With Shift the type also chooses its calendars. */
export function openTypes(anchor: Element): void {
  const state = globalState();
  const types = filterTypesByEditMode(selAppointmentTypes(state), selCalendarEditMode(state)).toSorted((one, other) =>
    one.label.localeCompare(other.label),
  );
  const choose = (type: AppointmentType, event?: Event) => {
    dispatch(redChangeDefaultPatient(defaultsOfType(type)));
    if (type.cals && (event as KeyboardEvent | undefined)?.shiftKey) dispatch(redSetAppointmentSelectedCals(type.cals));
  };
  const chosen = types.findIndex(({ id }) => id === selDefaultAppoType(state));
  actionDropdown.open(
    anchor,
    types.map((type) => ({ label: type.label, keyShortcut: type.keyShortcut, callback: (event) => choose(type, event) })),
    {
      ...(chosen >= 0 && { focusIdx: chosen }),
      onOpen: () => dispatch(statusBarMessage({ message: { text: TYPES_HINT } })),
      onClose: () => dispatch(statusBarMessage()),
      keyHandler: (event, list) => {
        const type = matchesKey('shift+enter', event) && types[(list.getItem() ?? 0) - 1];
        if (!type) return false;
        choose(type, event);
        list.close();
        return true;
      },
    },
  );
}

/** What can be done with the patient of new appointments, as where he is found. */
export function openPatientActions(event: MouseEvent): void {
  event.preventDefault();
  const { id, code, patient, birthDate } = selForPatient(globalState());
  if (!id) return;
  const [lastName = '', firstName = ''] = (patient ?? '').split(' ');
  const item = {
    classId: 'pacient',
    sourceId: 'pacient',
    itemId: id,
    displayName: patient ?? '',
    displayCode1: code ?? '',
    payloadSlim: { ids: { id, code }, props: { lastName, firstName, birthDate } },
  } as unknown as SearchItem;
  const chosen = { focusedIndex: 0 };
  const rows = searchBarConfig
    .getActionFor(item, chosen)
    .filter((action) => !action.invisible && action.id !== 'add-to-calendar')
    .map((action): DropdownItem => asRow(action, () => action.callback([item], chosen)));
  actionDropdown.open(event.currentTarget, rows);
}
