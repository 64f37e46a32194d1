/**
 * Runs a rule, a hook or a text that a section type supplies. One that fails is written to the console and counts as
 * `failed`: it must not keep an entry from opening.
 */
export function attempt<T, F>(run: () => T, failed: F): T | F {
  try {
    return run();
  } catch (error) {
    console.error(error);
    return failed;
  }
}
