import { buildFullNameFromPatientDoc } from 'shared/cleverData';
import { escapeHtml } from 'shared/escape-html';
import type { StoredFile } from 'shared/requests/files';
import { createError } from '#libs/errors';
import { deleteFiles, tellFileFailure, uploadFile } from '#libs/files';
import { dispatch, globalState } from '#libs/store';
import { redAddUiMessage } from '#reducers/messages';
import { selCurrentPatient } from '#reducers/patient';
import { type FileSet, selToolboxContext, selToolboxFiles, toolboxDeleteFiles, toolboxSetFiles } from '#reducers/toolbox';

// What the file panel does to the files that it shows. Whoever opened it takes them from the store.

type Config = NonNullable<FileSet['config']>;

const DEFAULT_COUNT = 10;
const THUMB = 200;

export const mostFiles = ({ config }: FileSet): number => config?.count || DEFAULT_COUNT;
export const takesFiles = ({ config }: FileSet): boolean => !config?.readonly && config?.saver?.fn === 'md';

/** The set as it is now; nothing once the panel shows another one. */
function presentSet(config: Config): FileSet | undefined {
  const set = selToolboxFiles(globalState());
  return set && set.config === config ? set : undefined;
}

const warn = (text: string) => dispatch(redAddUiMessage({ id: 'files_validator', text, severity: 10, when: new Date() }));

async function problemOf(file: File, { validator }: Config): Promise<string | undefined> {
  if (validator?.fn !== 'smallImage') return undefined;
  if (!['image/gif', 'image/jpeg', 'image/png'].includes(file.type)) return 'Vyberte obrázok vo formáte PNG, JPG alebo GIF.';
  const { width, height } = validator;
  if (!width || !height) return undefined;
  const image = await createImageBitmap(file);
  const isSmall = image.width <= width && image.height <= height;
  image.close();
  return isSmall ? undefined : `Obrázok je príliš veľký, povolený rozmer: ${width}x${height}`;
}

async function thumbOf(file: File, { saver }: Config): Promise<Blob | undefined> {
  if (!saver?.thumb || !/^image\/(?:gif|jpeg|png)$/.test(file.type)) return undefined;
  const canvas = new OffscreenCanvas(THUMB, THUMB);
  canvas.getContext('2d')?.drawImage(await createImageBitmap(file), 0, 0, THUMB, THUMB);
  return canvas.convertToBlob({ type: 'image/png' });
}

/** The panel was left before the file had come, and the messages stay: they say with whom it is missing. */
const tooLate = (owner: string) =>
  createError(['medzitým ste odišli', owner && `od pacienta ${owner}`].filter(Boolean).join(' '), { context: 'left' });

/** Answers false when there is no room left. */
async function add(file: File, config: Config, replaced: StoredFile | undefined, owner: string): Promise<boolean> {
  const before = presentSet(config);
  if (before && !replaced && (before.files ?? []).length >= mostFiles(before)) return false;
  const folder = config.saver?.path ?? '';
  // His number may have been corrected since the panel was opened. Known by now: later somebody else may be open.
  const patientId = folder.includes('/sections/') ? selCurrentPatient(globalState())?.id : undefined;
  try {
    if (!before) throw tooLate(owner);
    const problem = await problemOf(file, config);
    if (problem) {
      warn(problem);
      return true;
    }
    const stored = await uploadFile(file, folder, { thumb: await thumbOf(file, config), patientId });
    const set = presentSet(config);
    if (!set) {
      await deleteFiles([stored.path]); // nobody would ever see it
      throw tooLate(owner);
    }
    const { files = [], deleted = [] } = set;
    const isThere = replaced && files.includes(replaced);
    dispatch(
      toolboxSetFiles({
        ...set,
        files: isThere ? files.map((each) => (each === replaced ? stored : each)) : [...files, stored],
        deleted: isThere ? [...deleted, replaced.path] : deleted,
      }),
    );
  } catch (error) {
    await tellFileFailure('pridať', file.name, error);
  }
  return true;
}

let last: Promise<unknown> = Promise.resolve();
let waiting = 0;
/** Files are on their way: whoever closes the panel now would lose them. */
export const isAddingFiles = (): boolean => waiting > 0;

/** Stores files and appends them, the first in the place of another one if it is given. Those without room are named. */
export const addFiles = (given: readonly File[], replaced?: StoredFile): Promise<void> => addingHere()(given, replaced);

/** The same for files that are still being chosen: they are of whom the panel shows now. */
export function addingHere(): typeof addFiles {
  const set = selToolboxFiles(globalState()) || undefined;
  const owner = buildFullNameFromPatientDoc(selCurrentPatient(globalState()) ?? {});
  return async (given, replaced) => {
    if (set?.config && takesFiles(set)) await addTo(set, set.config, owner, given, replaced);
  };
}

function addTo(set: FileSet, config: Config, owner: string, given: readonly File[], replaced?: StoredFile): Promise<void> {
  waiting += 1;
  const before = last;
  const work = (async () => {
    await before;
    const left: string[] = [];
    for (const [index, file] of given.entries()) {
      if (!(await add(file, config, index === 0 ? replaced : undefined, owner))) left.push(file.name);
    }
    if (left.length > 0) warn(`Viac ako ${mostFiles(set)} súborov sem nepatrí. Nepridané: ${escapeHtml(left.join(', '))}`);
  })().finally(() => {
    waiting -= 1;
  });
  last = work;
  return work;
}

/** Out of an entry a file goes when the entry is saved without it; out of a listed folder at once. */
export function removeFile(file: StoredFile): void {
  const set = selToolboxFiles(globalState());
  if (!set || set.config?.readonly) return;
  if (selToolboxContext(globalState()) !== 'editor-multi') dispatch(toolboxDeleteFiles([file.path]));
  else {
    const files = (set.files ?? []).filter(({ path }) => path !== file.path);
    dispatch(toolboxSetFiles({ ...set, files, deleted: [...(set.deleted ?? []), file.path] }));
  }
}

/** Changes places with the neighbour; behind the last is the first. */
export function moveFile(file: StoredFile, by: 1 | -1): void {
  const set = selToolboxFiles(globalState());
  if (!set || set.config?.readonly) return;
  const files = [...(set.files ?? [])];
  const from = files.findIndex(({ path }) => path === file.path);
  const to = (from + by + files.length) % files.length;
  const other = files[to];
  if (from < 0 || !other) return;
  files[to] = file;
  files[from] = other;
  dispatch(toolboxSetFiles({ ...set, files }));
}
