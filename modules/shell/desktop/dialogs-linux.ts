import { statSync } from 'node:fs';
import { isMissingProgram, type ProgramEnd } from '#run-program';
import type { DialogMaker, MessageBox, OpenOptions, SaveOptions, System } from '#shell/desktop/system';
import type { FileFilter } from '#shell/types';

/** A program that shows dialogs: what it is called with, and what its end says. */
interface Helper {
  readonly program: string;
  message(box: MessageBox): readonly string[];
  chosen(box: MessageBox, end: ProgramEnd): number;
  open(options: OpenOptions): readonly string[];
  save(options: SaveOptions): readonly string[];
}

const indexes = (box: MessageBox) => box.buttons.map((_, index) => index).filter((index) => index !== box.cancel);

/** Patterns are compared with regard to case, names of files often aren't written so. */
const patterns = ({ extensions }: FileFilter) =>
  extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]).join(' ');

/** A folder is told from a file of that name by its last letter. */
const startPath = (path: string) => (statSync(path, { throwIfNoEntry: false })?.isDirectory() ? `${path.replace(/\/+$/, '')}/` : path);

const zenity: Helper = {
  program: 'zenity',
  message(box) {
    const label = (index: number) => (box.buttons[index] ?? '').replaceAll('_', '__');
    const [first = 0, ...further] = indexes(box);
    const question = box.buttons.length > 1;
    return [
      question ? '--question' : `--${box.kind === 'error' ? 'error' : 'info'}`,
      ...[`--title=${box.title}`, '--no-markup', `--text=${box.text}`, `--ok-label=${label(first)}`],
      ...(question ? [`--cancel-label=${label(box.cancel)}`, ...further.map((index) => `--extra-button=${label(index)}`)] : []),
    ];
  },
  chosen(box, { code, output }) {
    const [first = 0, ...further] = indexes(box);
    if (code === 0) return first;
    const label = output.replace(/\n$/, '').replaceAll('__', '_');
    return further.find((index) => box.buttons[index] === label) ?? box.cancel;
  },
  open: ({ title, what, startIn, filters }) => [
    ...['--file-selection', `--title=${title}`],
    ...(what === 'folder' ? ['--directory'] : what === 'files' ? ['--multiple', '--separator=\n'] : []),
    ...(startIn ? [`--filename=${startPath(startIn)}`] : []),
    ...(filters ?? []).map((filter) => `--file-filter=${filter.name} | ${patterns(filter)}`),
  ],
  save: ({ title, startAt, filters }) => [
    ...['--file-selection', '--save', '--confirm-overwrite', `--title=${title}`],
    ...(startAt ? [`--filename=${startPath(startAt)}`] : []),
    ...(filters ?? []).map((filter) => `--file-filter=${filter.name} | ${patterns(filter)}`),
  ],
};

const kdialog: Helper = {
  program: 'kdialog',
  message(box) {
    // Backslashes begin escapes there, and what looks like markup is shown as such.
    const text = box.text.replaceAll('\\', '\\\\').replaceAll('<', '<\u200b');
    const label = (index = 0) => box.buttons[index] ?? '';
    const [first, second, ...further] = indexes(box);
    const boxes = [
      [box.kind === 'error' ? '--error' : '--msgbox', text, '--ok-label', label()],
      ['--yesno', text, '--yes-label', label(first), '--no-label', label(box.cancel)],
      ['--yesnocancel', text, '--yes-label', label(first), '--no-label', label(second), '--cancel-label', label(box.cancel)],
    ];
    const list = ['--menu', text, ...box.buttons.flatMap((button, index) => [String(index), button])];
    return ['--title', box.title, ...((further.length === 0 && boxes[box.buttons.length - 1]) || list)];
  },
  chosen(box, { code, output }) {
    const others = indexes(box);
    if (box.buttons.length > 3) return code === 0 ? Number(output) : box.cancel;
    return others[code] ?? box.cancel;
  },
  open: ({ title, what, startIn = '.', filters }) =>
    what === 'folder'
      ? ['--title', title, '--getexistingdirectory', startIn]
      : [
          '--title',
          title,
          ...(what === 'files' ? ['--multiple', '--separate-output'] : []),
          '--getopenfilename',
          startIn,
          ...kdeFilters(filters),
        ],
  save: ({ title, startAt = '.', filters }) => ['--title', title, '--getsavefilename', startAt, ...kdeFilters(filters)],
};

const kdeFilters = (filters: readonly FileFilter[] = []) =>
  filters.length > 0 ? [filters.map((filter) => `${filter.name} (${patterns(filter)})`).join('\n')] : [];

/** Dialogs of the user's desktop, by whichever of the usual programs is installed. */
export function createLinuxDialogs({ environment, run }: System): DialogMaker {
  const helpers = environment.XDG_CURRENT_DESKTOP?.includes('KDE') ? [kdialog, zenity] : [zenity, kdialog];
  // On a desktop with plain letters alone they refuse a text with any other.
  const locale = environment.LC_ALL || environment.LC_CTYPE || environment.LANG || '';
  const letters = /utf-?8/i.test(locale) ? {} : { environment: { LC_ALL: 'C.UTF-8' } };

  const show = async (args: (helper: Helper) => readonly string[]): Promise<{ helper: Helper; end: ProgramEnd }> => {
    for (const helper of helpers) {
      try {
        const end = await run(helper.program, args(helper), letters);
        // Without a screen the program ends with the code of a cancelled dialog.
        if (end.code < 0 || end.code > 2 || /cannot open display|could not connect to display/i.test(end.errors))
          throw new Error(`Dialóg sa nedá zobraziť: ${end.errors.trim() || `${helper.program} skončil s kódom ${end.code}`}`);
        return { helper, end };
      } catch (error) {
        if (!isMissingProgram(error)) throw error;
      }
    }
    throw new Error('Dialóg sa nedá zobraziť: nainštalujte program zenity alebo kdialog.');
  };
  const paths = async (args: (helper: Helper) => readonly string[]): Promise<string[] | null> => {
    const { end } = await show(args);
    const chosen = end.output.split('\n').filter(Boolean);
    return end.code === 0 && chosen.length > 0 ? chosen : null;
  };

  return {
    async message(box) {
      const { helper, end } = await show((program) => program.message(box));
      return helper.chosen(box, end);
    },
    open: (options) => paths((helper) => helper.open(options)),
    save: async (options) => (await paths((helper) => helper.save(options)))?.[0] ?? null,
  };
}
