import { Button } from '@mantine/core';
import type { ChipDetail } from '#reducers/patient';
import { actionDropdown } from '#resources/components/action-dropdown';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import { Icon } from '#resources/components/icon.tsx';
import type { DialogProps } from '#services/dialogs';

/** A part of the patient's summary in full: each of its items, with what can be done with it. */
export function ChipDetailDialog({ model: { title, items }, dialog }: DialogProps<ChipDetail, never>) {
  const footer = (
    <Button variant="default" data-focus onClick={() => dialog.cancel()}>
      Zrušiť
    </Button>
  );
  return (
    <Dialog dialog={dialog} header={<Html text={title} />} footer={footer} className="chip-detail">
      {items.map(({ label, html, actions = [] }, position) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list stays as it is while the dialog is open
        <section key={position}>
          {label && <Html text={label} />}
          {actions.length > 0 && (
            <button
              type="button"
              className="plain"
              aria-label="Čo s tým"
              onClick={({ currentTarget }) =>
                actionDropdown.open(
                  currentTarget,
                  actions.map(({ callback, ...action }) => ({
                    ...action,
                    callback: () => {
                      dialog.cancel();
                      callback();
                    },
                  })),
                  { search: true },
                )
              }
            >
              <Icon name="more_vert" />
            </button>
          )}
          {html && <Html text={html} />}
        </section>
      ))}
    </Dialog>
  );
}
