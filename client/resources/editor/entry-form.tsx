import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { useSelector } from 'react-redux';
import { eventAggregator, type OpenForm } from '#libs/page-events';
import { firstIdOf } from '#libs/record-ids';
import { globalState } from '#libs/store';
import { focusEditorIfPossible } from '#libs/view-models';
import type { StoreState } from '#reducers/index';
import { selCurrentPatientSessionId } from '#reducers/patient';
import { Boundary } from '#resources/components/boundary.tsx';
import type { DialogController } from '#services/dialogs';

/** An entry gets its final id only when it is saved. */
export const currentEntry = (state: StoreState): string | null => {
  const id = selCurrentPatientSessionId(state);
  return id ? firstIdOf(id) : null;
};

/** The form that a field of the current entry is filled in with. It is over when another entry is opened, and nothing comes of it. */
export function useOpenForm(): OpenForm | undefined {
  const entry = useSelector(currentEntry);
  const [open, setOpen] = useState<{ readonly form: OpenForm; readonly entry: string | null }>();
  if (open && open.entry !== entry) setOpen(undefined);
  useEffect(
    () =>
      eventAggregator.subscribe('session_form_open', (form) =>
        // The editor has to be on the screen when its field gets the result.
        flushSync(() => setOpen(form ? { form, entry: currentEntry(globalState()) } : undefined)),
      ),
    [],
  );
  useEffect(() => (open ? focusEditorIfPossible : undefined), [open]);
  return open?.form;
}

const close = (result: unknown): void => {
  eventAggregator.publish('session_form_open', false);
  eventAggregator.publish('session_form_submit', result);
};
const dialog: DialogController<object> = { ok: (result) => close(result), cancel: () => close(false) };

/** Stands in the place of the entry's editor. What it gives back goes to the field that asked for it. */
export function EntryForm({ form, hidden }: { readonly form: OpenForm; readonly hidden: boolean }) {
  return (
    <div className="current-entry entry-form" hidden={hidden}>
      <Boundary onFailure={() => dialog.cancel()}>{form(dialog)}</Boundary>
    </div>
  );
}
