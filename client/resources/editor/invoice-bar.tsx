import { TextInput } from '@mantine/core';
import { useState } from 'react';
import { toSafeDate } from 'shared/cleverData';
import { DatePickerField } from '#resources/pickers/date-picker-field.tsx';
import type { InvoiceHead } from '#services/sections-editor';

/** What an invoice has beside its sections. Edits go straight into the record, which its owner reads at the end. */
export function InvoiceBar({ head }: { readonly head: InvoiceHead }) {
  const [time, setTime] = useState<Date | null>(head.time ? new Date(head.time) : null);
  const [summary, setSummary] = useState(head.summary);
  return (
    <div className="invoice-bar">
      <DatePickerField
        label="Dátum vystavenia"
        value={time}
        error={!time && 'Nesprávny dátum.'}
        onChange={(date) => {
          setTime(date ?? null);
          head.isTimeWrong = !date;
          if (date) head.time = toSafeDate(date);
        }}
      />
      <TextInput
        className="wide"
        label="Názov faktúry"
        value={summary}
        onChange={({ currentTarget: { value } }) => {
          setSummary(value);
          head.summary = value;
        }}
      />
      {head.owner && <span className="chip">{head.owner}</span>}
    </div>
  );
}
