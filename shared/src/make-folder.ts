/**
 * Makes a folder, and those above it that are missing, with a function that makes one. Node's own way tries for ever where nobody
 * may make any, as in /proc.
 */
export function makeFolder(folder: string, makeOne: (folder: string) => unknown): void {
  const attempt = (): { readonly code?: string } | undefined => {
    try {
      makeOne(folder);
      return undefined;
    } catch (error) {
      return (error as { readonly code?: string }).code === 'EEXIST' ? undefined : (error as object);
    }
  };
  let failure = attempt();
  const above = folder.replace(/[\\/]+[^\\/]*[\\/]*$/, '');
  if (failure?.code === 'ENOENT' && above && above !== folder) {
    makeFolder(above, makeOne);
    failure = attempt();
  }
  if (failure) throw failure;
}
