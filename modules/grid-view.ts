import type { HelloUser } from 'shared/md';
import { type AccessList, SheetToGrid } from '#grid-view/sheetToGrid';
import type { Host } from '#host';

/** Shows spreadsheets of this computer as tables: to the user those of their sheets that are for him. */
export function initGridView({ shell, log, helloInfo }: Host): void {
  const sheetToGrid = new SheetToGrid(log);
  const accessOf = (): AccessList => {
    const { userName = '', ci = '', identities } = (helloInfo.user ?? {}) as Partial<HelloUser>;
    return { username: userName, roles: identities?.[ci]?.roles ?? [] };
  };
  shell.handle('grid-view-load', async ({ file, sheet }, { window }) => {
    try {
      window.send('re:grid-view-load', await sheetToGrid.convert(file, sheet, accessOf()));
    } catch (error) {
      log('error', 'grid-view-load', error);
      window.send('re:grid-view-load', { err: (error as Error).message });
    }
  });
}
