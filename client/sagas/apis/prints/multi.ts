import { actionMap } from '#configs/searchBarConfig';
import { uiPrompt } from '#libs/dialogs';
import { globalState } from '#libs/store';
import { blurActiveElement } from '#libs/view-models';
import type { MultiPrintRequest } from '#reducers/app';
import { selCurrentUserName } from '#reducers/current-user';
import { PrintMulti, type PrintMultiProxy, type PrintRow } from '#resources/navigation/components/dialogs/print-multi.tsx';
import type { FollowParams, PrintItem } from '#sagas/apis/prints/descriptor';
import { executeWithOutSetup, executeWithSetup } from '#sagas/apis/prints/execute';
import { printsApi } from '#sagas/apis/prints/index';
import { openSettings } from '#sagas/apis/prints/stored-settings';
import { analyzeQuery } from '#sagas/search-engines';
import { openDialog } from '#services/dialogs';

// Several prints at once: all that belong to an entry, or those that a button names.

async function findPrints({ prints, query, exclude = [] }: MultiPrintRequest): Promise<readonly PrintItem[]> {
  const find = async (text: string) => {
    const [first] = analyzeQuery(text);
    return first ? (await printsApi.search(first)).items : [];
  };
  const found = prints
    ? await Promise.all(prints.map(async (id) => (await find(`@tlac id="${id}"`)).slice(0, 1)))
    : [await find(query ?? '')];
  return found.flat().filter(({ id }) => id === undefined || !exclude.includes(id));
}

/** It prints what was before the user when he was asked, and ends when its window is open. */
function run(item: PrintItem, followParams: FollowParams, ids?: readonly string[]): Promise<void> {
  const [print, chosen] = [{ ...item, _followParams: followParams }, { focusedIndex: 0 }];
  if (ids) return executeWithSetup(actionMap, chosen, print, ids);
  return item.setupFn && item.forceSetup
    ? executeWithSetup(actionMap, chosen, print, ['print'])
    : executeWithOutSetup(actionMap, chosen, print);
}

/** Shows the prints that are asked for. Which of them the user has left out is remembered for the next time. */
export async function openMultiPrint(request: MultiPrintRequest): Promise<void> {
  const { label, autoprint, presetToUse } = request;
  blurActiveElement();
  const found = await findPrints(request);
  const settings = openSettings();
  const place = `${selCurrentUserName(globalState())}|printX`;
  const { excludedPrintIds = [] } = ((await settings.getDoc(place)) ?? {}) as { readonly excludedPrintIds?: readonly string[] };

  const preset = presetToUse === undefined ? {} : { preset: presetToUse };
  const asAsked: FollowParams = autoprint ? { ...preset, autoprint } : preset;
  const prints = new Map<PrintRow, PrintItem>();
  for (const item of found) {
    await printsApi.invokeConfiguration(item, presetToUse);
    const row: PrintRow = {
      label: item.displayName,
      subtitle: item.displaySubtitle as string | undefined,
      subtitleCssClass: item.subtitleCssClass as string | undefined,
      printId: item.id,
      include: !excludedPrintIds.includes(item.id ?? ''),
      actions: [
        { label: 'Tlač', icon: 'print', do: () => void run(item, asAsked) },
        { label: 'Náhľad', icon: 'pageview', do: () => void run(item, { ...preset, autoprint: false }) },
        {
          label: 'Tlač cez nastavenia',
          icon: 'settings',
          do: ({ cancel }) => {
            cancel();
            void run(item, asAsked, ['print', 'export']);
          },
        },
      ],
    };
    prints.set(row, item);
  }

  const printAll = async ({ items, redraw, cancel }: PrintMultiProxy) => {
    const included = items.filter(({ include }) => include);
    for (const [index, row] of included.entries()) {
      row.cssClass = 'frozen';
      redraw();
      await run(prints.get(row) as PrintItem, asAsked);
      if (index < included.length - 1 && !(await uiPrompt('Tlačiť ďalší dokument?', { hasOk: true, hasCancel: false }))) break;
    }
    cancel();
  };
  const close = { id: 'cancel', title: 'Zrušiť' };
  const all = { id: 'print-all', title: 'Vytlačiť všetko', help: 'vytlačiť všetky tlače za sebou', execute: printAll };
  const items = [...prints.keys()];
  await openDialog(PrintMulti, {
    title: label,
    items,
    ...(items.length > 0 ? { actions: [all, close] } : { body: 'Nenašlo sa nič na vytlačenie.', actions: [close] }),
  });
  // What another entry has isn't shown here, and stays as the user left it: of many laboratories' papers he needs one.
  const shown = new Set(items.map(({ printId }) => printId));
  const leftOut = items.filter(({ include }) => !include).map(({ printId }) => printId);
  if (items.length > 0)
    await settings.putDoc(place, { excludedPrintIds: [...excludedPrintIds.filter((id) => !shown.has(id)), ...leftOut] });
}
