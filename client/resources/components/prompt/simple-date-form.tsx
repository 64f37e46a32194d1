import { useState } from 'react';
import type { PromptFields } from '#libs/dialogs';
import { DatePickerField } from '#resources/pickers/date-picker-field.tsx';

/** One date to fill in. */
export function SimpleDateForm({ fields }: { readonly fields: PromptFields }) {
  const { value: field } = fields;
  const [date, setDate] = useState(field?.value ? new Date(field.value as Date | string) : null);
  if (!field) return null;
  return (
    <DatePickerField
      label={field.label ?? ''}
      data-focus
      value={date}
      onChange={(changed = null) => {
        field.value = changed;
        setDate(changed);
      }}
    />
  );
}
