/** What was fixed when the UI was built. */
export const environment = {
  /** Version of the UI, such as 7.15.2. */
  __uiver__: import.meta.env.UI_VER as string | undefined,
  /** Address of the help article on merging patients; a setting of the build. */
  mergePatientsHelp: import.meta.env.VITE_MERGE_PATIENTS_HELP as string | undefined,
  /** Address of the knowledge-base service; a setting of the build. Without one it isn't searched. */
  kbHost: import.meta.env.VITE_KB_HOST as string | undefined,
} as const;
