import { formatDate } from 'shared/dates';

export const dateToString = (date: Date | string | number | null | undefined, pattern = 'DD.MM.YY'): string =>
  date ? formatDate(new Date(date), pattern) : '';
