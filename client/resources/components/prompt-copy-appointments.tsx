import { Button, NativeSelect } from '@mantine/core';
import { useState } from 'react';
import { formatDate } from 'shared/dates';
import type { DateRange } from '#reducers/appointments';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

export interface CopiedPeriods {
  /** Into every range up to the chosen one. */
  readonly until: boolean;
  /** In place of the periods that are there. */
  readonly override: boolean;
}

const written = ({ start, end }: DateRange) => `${formatDate(start, 'DD.MM.YYYY')}-${formatDate(end, 'DD.MM.YYYY')}`;

/** Asks how the periods of the shown range are copied into another one. */
export function PromptCopyAppointments({
  model: { curRange, selectedRange },
  dialog,
}: DialogProps<{ readonly curRange: DateRange; readonly selectedRange: DateRange }, CopiedPeriods>) {
  const [until, setUntil] = useState(false);
  const [override, setOverride] = useState(true);
  const footer = (
    <>
      <Button variant="default" data-focus onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      <Button onClick={() => dialog.ok({ until, override })}>Potvrdiť</Button>
    </>
  );
  return (
    <Dialog dialog={dialog} footer={footer}>
      <p>
        Rozhodli ste sa skopirovať špeciálne udalosti kalendára z obdobia {written(curRange)} do obdobia {written(selectedRange)}.
      </p>
      <NativeSelect
        label="Typ kopírovania"
        value={String(until)}
        onChange={({ currentTarget }) => setUntil(currentTarget.value === 'true')}
        data={[
          { value: 'false', label: 'Skopíruj len do vybraného týžďňa' },
          { value: 'true', label: 'Skopíruj do všetkých týždňov po vybraný týždeň(vrátane)' },
        ]}
      />
      <NativeSelect
        label="Existujúce pozadia nahraď kopírovanými"
        value={String(override)}
        onChange={({ currentTarget }) => setOverride(currentTarget.value === 'true')}
        data={[
          { value: 'true', label: 'áno' },
          { value: 'false', label: 'nie' },
        ]}
      />
    </Dialog>
  );
}
