import { formatDate, readTypedDate } from 'shared/dates';
import { type Picker, pickTime } from 'zavuvavez/date-picker';
import { type PickedDateProps, PickerField, type Take } from '#resources/pickers/picker-field.tsx';

/** The same day at another time. */
export const atTime = (date: Date, hour: number, minute = 0): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate(), hour, minute);

/** Lets the user pick another time for a moment. */
export const pickTimeOf = (input: HTMLInputElement, date: Date | null, take: Take): Picker =>
  pickTime(input, date ? formatDate(date, 'HH:mm') : '', (time) => {
    const [hour, minute] = time?.split(':').map(Number) ?? [];
    if (hour !== undefined) take(atTime(date ?? new Date(), hour, minute));
  });

/** A time of day, typed ("8:30", "0830") or picked. */
export const TimePickerField = (field: PickedDateProps) => (
  <PickerField
    {...field}
    format={field.format ?? 'HH:mm'}
    icon="access_time"
    opens="Hodiny"
    read={(text) => readTypedDate(text, 'time') ?? 'Nesprávny čas.'}
    pick={(input, take) => pickTimeOf(input, field.value, take)}
  />
);
