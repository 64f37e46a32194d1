import type { StoredDocument } from '#libs/poucho';
import { Poucho } from '#libs/poucho';
import { PRINT_SETTINGS_DBNAME } from '#sagas/apis/prints/constants';

/** A document of settings: of a print, for whoever works at this computer, or a set that a user has given a name. */
export interface SettingsDocument extends StoredDocument {
  /** The server doesn't have it so yet. */
  readonly unsent?: boolean;
  /** The user has deleted it, and the server is still to learn it. */
  readonly deleted?: boolean;
}

export const settingsKey = (printId: string): string => `print|${printId}`;
export const presetKey = (userName: string, printId: string, name = ''): string => `print-preset|${userName}|${printId}|${name}`;

/** The same collection also holds what other parts keep there. */
const printIdOf = (id: string): string | undefined => {
  const [kind, first, second] = id.split('|');
  return kind === 'print' ? first : kind === 'print-preset' ? second : undefined;
};

export const openSettings = (): Poucho => new Poucho(PRINT_SETTINGS_DBNAME);

const allOf = async (settings: Poucho): Promise<readonly SettingsDocument[]> =>
  (await settings.find('print')).filter(({ _id }) => printIdOf(_id) !== undefined);

/** Everybody sends his own sets; the settings of the computer are sent by who changes them. */
const isSentBy = (userName: string, { _id }: SettingsDocument) =>
  !_id.startsWith('print-preset|') || _id.startsWith(`print-preset|${userName}|`);

/**
 * What the server is given of one print, or of all: only what was changed here. The rest may be others by now, at another computer of
 * the user, or deleted there.
 */
export async function exportPrintProfiles(userName: string, printId?: string) {
  const isWanted = (document: SettingsDocument) =>
    document.unsent && isSentBy(userName, document) && (printId === undefined || printIdOf(document._id) === printId);
  const wanted = (await allOf(openSettings())).filter(isWanted);
  const isPreset = ({ _id }: SettingsDocument) => _id.startsWith('print-preset|');
  return { prints: wanted.filter((each) => !isPreset(each)), presets: wanted.filter(isPreset) };
}

/** The server has these documents now. What was changed meanwhile is still to be sent. */
export async function noteSent(documents: readonly SettingsDocument[]): Promise<void> {
  await openSettings().bulkDocs(
    documents.map(({ unsent: _unsent, deleted, ...document }) => ({ ...document, ...(deleted && { _deleted: true }) })),
  );
}

const OLDER = 'settings';

/**
 * Earlier versions of the program kept everything in a collection of another name. Nothing of it is lost: what the server should
 * have counts as unsent until it has it, and the whole stays as it was in a copy.
 */
export async function moveOlderCollection(): Promise<void> {
  if (!(await indexedDB.databases()).some(({ name }) => name === `_pouch_${OLDER}`)) return;
  const [older, backup, settings] = [new Poucho(OLDER), new Poucho(`${OLDER}-backup`), openSettings()];
  const documents = await older.find('');
  await backup.truncate();
  await backup.bulkDocs(documents, { new_edits: false });
  const present = new Set((await settings.find('')).map(({ _id }) => _id));
  const moved = documents.filter(({ _id }) => !present.has(_id));
  const written = await settings.bulkDocs(
    moved.map(({ _rev, ...document }) => ({ ...document, ...(printIdOf(document._id) !== undefined && { unsent: true }) })),
  );
  if (!written.some(({ error }) => error)) await older.destroy();
}

const contentOf = ({ _rev, ...document }: SettingsDocument): string => JSON.stringify(Object.entries(document).sort());

/**
 * Takes over the server's copy. What the server could not be told yet stays as it is here. Answers the prints with such settings
 * of the user.
 */
export async function importSettings(copy: readonly unknown[], userName: string): Promise<readonly string[]> {
  const settings = openSettings();
  const present = new Map((await allOf(settings)).map((document) => [document._id, document]));
  const given = (copy as readonly SettingsDocument[]).filter((document) => typeof document?._id === 'string' && printIdOf(document._id));
  const ids = new Set(given.map(({ _id }) => _id));
  const gone = [...present.values()].filter(({ _id, unsent }) => !unsent && !ids.has(_id));
  const changed = given.filter((document) => {
    const own = present.get(document._id);
    return !own || (!own.unsent && contentOf(own) !== contentOf(document));
  });
  await settings.bulkDocs([
    ...gone.map((document) => ({ ...document, _deleted: true })),
    ...changed.map(({ _rev, ...document }) => ({
      ...document,
      ...(present.has(document._id) && { _rev: present.get(document._id)?._rev }),
    })),
  ] as readonly StoredDocument[]);
  const unsent = [...present.values()].filter((document) => document.unsent && isSentBy(userName, document));
  return [...new Set(unsent.flatMap(({ _id }) => printIdOf(_id) ?? []))];
}
