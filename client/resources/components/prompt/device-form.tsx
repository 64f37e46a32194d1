import { Button, NativeSelect, NumberInput, TextInput } from '@mantine/core';
import { useState } from 'react';
import { formatDate, toDate } from 'shared/dates';
import type { DeviceFormField } from 'shared/devices';
import type { PromptField, PromptFields } from '#libs/dialogs';
import { selectFolderDialog } from '#libs/host-messages';
import { DatePickerField } from '#resources/pickers/date-picker-field.tsx';

export interface DeviceField extends PromptField {
  readonly asked: DeviceFormField;
}

function Field({ field }: { readonly field: DeviceField }) {
  const { type, label, list = [] } = field.asked;
  const [value, setValue] = useState(field.value);
  const take = (changed: unknown) => {
    field.value = changed;
    setValue(changed);
  };
  if (type === 'date')
    return (
      <DatePickerField
        label={label}
        value={toDate(value) ?? null}
        onChange={(date) => take(date ? formatDate(date, 'YYYY-MM-DD') : null)}
      />
    );
  if (type === 'select') {
    const choices = list.map(({ id, label }) => ({ value: id, label }));
    return (
      <NativeSelect label={label} data={choices} value={String(value ?? '')} onChange={({ currentTarget }) => take(currentTarget.value)} />
    );
  }
  if (type === 'number')
    return (
      <NumberInput label={label} value={(value as number | undefined) ?? ''} onChange={(number) => take(number === '' ? null : number)} />
    );
  const choose = () => selectFolderDialog({ title: label }).then(take, () => {});
  return (
    <TextInput
      label={label}
      value={String(value ?? '')}
      onChange={({ currentTarget }) => take(currentTarget.value)}
      rightSectionWidth="auto"
      rightSection={
        type === 'folder' && (
          <Button variant="subtle" size="compact-sm" onClick={choose}>
            Vybrať
          </Button>
        )
      }
    />
  );
}

/** What a device wants to know before it starts. */
export function DeviceForm({ fields }: { readonly fields: PromptFields }) {
  return Object.entries(fields).map(([name, field]) => <Field key={name} field={field as DeviceField} />);
}
