/*
 * Turns the grid of a message into a table. The columns come from the grid's definition or,
 * without one, from the keys of its rows; cellText then makes a string of each cell, which Html
 * shows. What isGrid refuses counts as a grid without rows, so the dialog still opens, with an
 * empty table.
 */
import { Button } from '@mantine/core';
import { useMemo } from 'react';
import { formatDate } from 'shared/dates';
import type { GridColumn } from 'shared/grid';
import type { UiMessage } from 'shared/md';
import { isGrid } from '#reducers/messages';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import type { DialogProps } from '#services/dialogs';

/**
 * A date without a time doesn't match and is shown as it came.
 */
const ISO_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d/;

function cellText(cell: unknown, { withTime, maxlength }: GridColumn): string {
  const value = cell && typeof cell === 'object' && 'value' in cell ? cell.value : cell;
  if (value instanceof Date || (typeof value === 'string' && ISO_TIME.test(value))) {
    return formatDate(new Date(value), withTime ? 'DD.MM.YYYY HH:mm' : 'DD.MM.YYYY');
  }
  // 0 and false stay visible; null and undefined become an empty string. Without a maxlength the
  // slice keeps the whole text.
  return String(value ?? '').slice(0, maxlength);
}

/** Shows the table of a message. */
export function GridDialog({ model, dialog }: DialogProps<UiMessage, never>) {
  const grid = isGrid(model.grid) ? model.grid : { data: [] };
  const { data, def } = grid;
  const columns = useMemo(() => {
    // Rows may differ, so the names are gathered from all of them: one row with a and _id and
    // another with a and b give the columns a and b. The fields of a definition skip this filter;
    // there hide alone leaves one out.
    const names = [...new Set(data.flatMap((row) => Object.keys(row)))].filter((name) => !name.startsWith('_'));
    const fields = def?.fields ?? Object.fromEntries(names.map((name) => [name, { label: name }]));
    return Object.entries(fields).filter(([, { hide }]) => !hide);
  }, [data, def]);
  const title = def?.label ?? (typeof model.text === 'string' ? model.text : undefined);
  const close = (
    <Button data-focus onClick={() => dialog.ok()}>
      Zatvoriť
    </Button>
  );
  return (
    <Dialog dialog={dialog} header={title && <Html text={title} />} className="dialog-grid" footer={close}>
      <table>
        <thead>
          <tr>
            {columns.map(([name, { label, align }]) => (
              <th key={name} align={align}>
                {label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {data.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows are only read
            <tr key={index}>
              {columns.map(([name, column]) => (
                <td key={name} align={column.align}>
                  <Html text={cellText(row[name], column)} />
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </Dialog>
  );
}
