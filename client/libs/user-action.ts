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
