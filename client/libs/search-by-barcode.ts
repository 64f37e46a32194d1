import { loadPart } from '#libs/report-error';
import { dispatch } from '#libs/store';
import { endCharacter, sagaSearchEmit } from '#reducers/search';
import { dialogActive, openDialog } from '#services/dialogs';

/** What the search bar is asked for a code. Of codes with several parts the second one names the thing. */
export function queryOfBarcode(code: string): string {
  const part = code.split('|')[1];
  return `${part ? `kod=${part}` : code}${endCharacter}`;
}

/** Reads a code with the camera and searches for it. */
export async function searchByBarcode(): Promise<void> {
  const loaded = await loadPart(() => import('#resources/components/barcode-scanner-dialog.tsx'));
  if (!loaded || dialogActive()) return;
  const { output } = await openDialog(loaded.BarcodeScannerDialog, undefined);
  if (output?.code) dispatch(sagaSearchEmit({ query: queryOfBarcode(output.code), isOpen: true, focusEditor: true }));
}
