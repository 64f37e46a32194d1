import { forgetField } from '#libs/search-end';
import { dispatch } from '#libs/store';
import type { UserAction } from '#libs/user-action';
import { type MultiPrintRequest, sagaPrintMultiDialog } from '#reducers/app';
import { sagaSearchEmit } from '#reducers/search';

/** The row of a menu that runs what a class of search results offers, by its id. */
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
export function pickExtraActions<Given extends readonly unknown[]>(
  given: Given,
  ids: readonly string[],
  actions: readonly UserAction<Given>[],
  options: Options = {},
): readonly ItemActionRow[] {
  const picked = ids.flatMap((id) => {
    const { isAvailable, label, icon, keyShortcut } = actions.find((action) => action.id === id) ?? {};
    if (!label || isAvailable?.(...given) === false) return [];
    return { label, icon, action: id, keyShortcut, ...options.actionOverrides?.[id] };
  });
  return picked.map((row, index) => (index === 0 ? { ...row, isDefault: true } : row));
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

/** Runs the action or print with this id, for a program that knows no more of it. */
export function runNamed(tag: 'akcia' | 'tlac', id = '', followParams: Readonly<Record<string, unknown>> = {}): void {
  const value = /^[\w.|-]*$/.test(id) ? id : `"${id.replaceAll('"', '')}"`;
  forgetField();
  dispatch(sagaSearchEmit({ query: `@${tag} id=${value}`, results: [], follow: 'print', followParams }));
}

/** Lets the user choose from several prints. */
export const multiPrintAction = ({ prints, label, presetToUse, query, exclude }: MultiPrintRequest): PrintAction => ({
  label,
  icon: 'print',
  redux: { action: sagaPrintMultiDialog.type, data: { prints, label, presetToUse, query, exclude } },
});
