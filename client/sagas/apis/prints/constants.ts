export const PRINT_ERROR_MESSAGE = 'Pri tlači sa stala chyba';
/** The id of the message that tells of what a print could not collect. */
export const PRINT_MERGE_DATA_ERROR = 'PRINT_MERGE_DATA_ERROR';
/** How grids are drawn: their reports are called "grid-view-" and this. */
export const GRID_TO_USE = 'datatables';
/** The documents in which this computer keeps what was set for prints. */
export const PRINT_SETTINGS_DBNAME = 'print-settings';
