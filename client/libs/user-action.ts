/** Something the user can do: a row of a menu, a button, a result's action. */
export interface UserAction<Given extends readonly unknown[] = []> {
  readonly id?: string;
  readonly label: string;
  /** A Material icon. */
  readonly icon?: string | undefined;
  readonly keyShortcut?: string | undefined;
  readonly isAvailable?: (...given: Given) => boolean;
  /** False keeps a menu open. */
  readonly callback: (...given: Given) => unknown;
}

type Offered = { readonly isAvailable?: (...given: never) => boolean };

/** Those of the actions that can be used now, with what they are given. */
export const availableOf = <Action extends Offered>(
  actions: readonly Action[] = [],
  ...given: Parameters<NonNullable<Action['isAvailable']>>
): readonly Action[] => actions.filter(({ isAvailable }) => isAvailable?.(...(given as never)) !== false);

/** An available action for a menu, which gives it nothing. */
export const asRow = <Action extends Offered>({ isAvailable: _isAvailable, ...action }: Action, callback: () => unknown) => ({
  ...action,
  callback,
});
