import { formatDate } from 'shared/dates';
import { expect, test } from 'vitest';

// The bundler can give the locale a date library of its own; the page would then show English names.
test('names are Slovak in the page too', () => {
  expect(formatDate(new Date(2026, 2, 5), 'dddd D. MMMM')).toBe('štvrtok 5. marec');
});
