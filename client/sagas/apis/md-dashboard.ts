import { orError } from '#sagas/apis/api-helpers';
import { apiS, path } from '#services/endpoints';

/** The spreadsheets that the server offers as grids. */
export const mdListGrids = () => orError(() => apiS.find<readonly unknown[]>(path`dashboard/list-grids`));
export const mdSheetToGrid = (file: string, sheet: string) =>
  orError(() => apiS.find<Readonly<Record<string, unknown>>>(path`dashboard/sheet-to-grid`, { file, sheet }));
