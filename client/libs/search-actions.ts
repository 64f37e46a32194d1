import { sagaPrintMultiDialog } from '#reducers/app';
import { sagaSearchEmit } from '#reducers/search';

/** What a class of search results offers for its items. */
export interface ItemAction<C> {
  readonly id: string;
  readonly label: string;
  readonly icon?: string;
  readonly keyShortcut?: string;
  readonly available?: (context: C, options: unknown) => boolean;
}

/** The row of a menu that runs such an action by its id. */
export interface ItemActionRow {
  readonly label: string;
  readonly icon?: string | undefined;
  readonly action: string;
  readonly keyShortcut?: string | undefined;
  readonly isDefault?: true;
}

interface Options {
  /** By the id of an action: what its row shows in place of the action's own. */
  readonly actionOverrides?: Readonly<Record<string, Partial<ItemActionRow>>>;
}

/** The rows of these actions, as far as they exist and can run now. The first one is the default. */
export function pickExtraActions<C>(
  context: C,
  ids: readonly string[],
  actions: readonly ItemAction<C>[],
  options: Options = {},
): readonly ItemActionRow[] {
  const picked = ids.flatMap((id) => actions.find((action) => action.id === id) ?? []);
  return picked
    .filter(({ available }) => available?.(context, options) !== false)
    .map(({ id, label, icon, keyShortcut }, index) => ({
      label,
      icon,
      action: id,
      keyShortcut,
      ...options.actionOverrides?.[id],
      ...(index === 0 && { isDefault: true }),
    }));
}

/** A menu item that puts an action of the store. */
export interface PrintAction {
  readonly label: string;
  readonly icon: 'print';
  readonly redux: { readonly action: string; readonly data: Readonly<Record<string, unknown>> };
}

interface SinglePrint {
  readonly printId: string;
  readonly label: string;
  /** One of `cRunTo`. */
  readonly runTo?: string;
  readonly presetToUse?: string;
  readonly config?: unknown;
}

/** Runs one print, found by its id. */
export const singlePrintAction = ({ printId, label, runTo, presetToUse, config }: SinglePrint): PrintAction => ({
  label,
  icon: 'print',
  redux: {
    action: sagaSearchEmit.type,
    data: { query: `@tlac id="${printId}"`, follow: runTo, followParams: { preset: presetToUse, config } },
  },
});

interface MultiPrint {
  readonly prints?: readonly unknown[];
  readonly label: string;
  readonly presetToUse?: string;
  readonly query?: string;
  readonly exclude?: readonly unknown[];
}

/** Lets the user choose from several prints. */
export const multiPrintAction = ({ prints, label, presetToUse, query, exclude }: MultiPrint): PrintAction => ({
  label,
  icon: 'print',
  redux: { action: sagaPrintMultiDialog.type, data: { prints, label, presetToUse, query, exclude } },
});
