import { Textarea, TextInput } from '@mantine/core';
import type { PromptFields } from '#libs/dialogs';

/** One text to fill in, in one line or several. */
export function SimpleTextForm({ fields }: { readonly fields: PromptFields }) {
  const { value: field } = fields;
  if (!field) return null;
  const Input = field.textarea ? Textarea : TextInput;
  return (
    <Input
      label={field.label}
      data-focus
      defaultValue={String(field.value ?? '')}
      onChange={({ currentTarget }) => {
        field.value = currentTarget.value;
      }}
    />
  );
}
