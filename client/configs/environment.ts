/** What was fixed when the UI was built. */
export const environment = {
  /** Version of the UI, such as 7.15.2. */
  __uiver__: import.meta.env.UI_VER as string | undefined,
} as const;
