import { lastKeyStroke } from '#configs/hotkeyConfig';
import { type Chosen, closeSearchBar, type ResultAction, type SearchActions } from '#configs/search-actions/base';
import { giveUp } from '#libs/search-end';
import type { PrintItem } from '#sagas/apis/prints/descriptor';
import { executeWithOutSetup, executeWithSetup } from '#sagas/apis/prints/execute';

type Items = Parameters<ResultAction['callback']>[0];
const printOf = ([item]: Items) => item as PrintItem;

async function askFirst(items: Items, chosen: Chosen, ids: readonly string[]): Promise<void> {
  await executeWithSetup(prints.actions, chosen, printOf(items), ids);
}

async function run(items: Items, chosen: Chosen, id: string): Promise<void> {
  const item = printOf(items);
  if (item.setupFn && item.forceSetup) return askFirst(items, chosen, [id]);
  closeSearchBar(chosen.focusedIndex);
  // The user goes on where he was: another Enter must not print once more.
  giveUp(true);
  await executeWithOutSetup(prints.actions, chosen, item, id === 'export');
}

const actionsWith = (look: Pick<ResultAction, 'label' | 'icon'>): readonly ResultAction[] => [
  {
    ...look,
    id: 'print',
    keyShortcut: lastKeyStroke('sbActionPrintConfirm'),
    advAct: 'action1',
    isAvailable: (items) => Boolean(printOf(items).actionFn),
    callback: (items, chosen) => run(items, chosen, 'print'),
  },
  {
    id: 'settings',
    label: 'cez nastavenia',
    icon: look.icon,
    keyShortcut: lastKeyStroke('sbActionSetup'),
    advAct: 'action2',
    isAvailable: (items) => Boolean(printOf(items).setupFn),
    callback: (items, chosen) => askFirst(items, chosen, ['print', 'export']),
  },
];

/** What is printed, and what is done for the open patient or the practice. */
export const prints: SearchActions = {
  actions: {
    print: [
      ...actionsWith({ label: 'Vytlačiť', icon: 'print' }),
      {
        id: 'export',
        label: 'Exportovať',
        icon: 'import_export',
        keyShortcut: lastKeyStroke('sbActionExport'),
        isAvailable: (items) => Boolean(printOf(items).exportFn),
        callback: (items, chosen) => run(items, chosen, 'export'),
      },
    ],
    action: actionsWith({ label: 'Vykonať', icon: 'play_circle_outline' }),
  },
  default: { print: () => 'print', action: () => 'print' },
};
