import { orError } from '#sagas/apis/api-helpers';
import { apiS } from '#services/endpoints';

/** The spreadsheets that the server offers as grids. */
export const mdListGrids = () => orError(() => apiS.ask('GET dashboard/list-grids', {}));
export const mdSheetToGrid = (file: string, sheet: string) => orError(() => apiS.ask('GET dashboard/sheet-to-grid', { file, sheet }));
