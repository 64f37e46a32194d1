import { type DialogMaker, mustRun, type System } from '#shell/desktop/system';

// A cancelled dialog is error -128 there. Boxes have room for three buttons; more are offered as a list.
const SCRIPT = `function run([kind, text]) {
  const q = JSON.parse(text), app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  const at = q.startIn ? { defaultLocation: Path(q.startIn) } : {};
  const show = {
    message() {
      if (q.buttons.length > 3) return q.buttons.indexOf((app.chooseFromList(q.buttons, { withTitle: q.title, withPrompt: q.text }) || [])[0]);
      const closing = q.buttons.length > 1 ? { cancelButton: q.cancel + 1 } : {};
      const icon = { info: 'note', question: 'caution', error: 'stop' }[q.kind || 'info'];
      const box = Object.assign({ withTitle: q.title, buttons: q.buttons, defaultButton: 1, withIcon: icon }, closing);
      return q.buttons.indexOf(app.displayDialog(q.text, box).buttonReturned);
    },
    open() {
      const options = Object.assign({ withPrompt: q.title }, at);
      if (q.what === 'folder') return [String(app.chooseFolder(options))];
      if (q.types) options.ofType = q.types;
      if (q.what === 'file') return [String(app.chooseFile(options))];
      return app.chooseFile(Object.assign(options, { multipleSelectionsAllowed: true })).map(String);
    },
    save: () => String(app.chooseFileName(Object.assign({ withPrompt: q.title, defaultName: q.name }, at))),
  };
  try { return JSON.stringify(show[kind]()); } catch (error) { if (error.errorNumber === -128) return 'null'; throw error; }
}`;

/** The system's dialogs through its own script program. */
export function createMacDialogs(system: System): DialogMaker {
  const show = async <T>(kind: keyof DialogMaker, request: unknown): Promise<T | null> =>
    JSON.parse(await mustRun(system, '/usr/bin/osascript', ['-l', 'JavaScript', '-e', SCRIPT, kind, JSON.stringify(request)]));
  return {
    async message(box) {
      const chosen = await show<number>('message', box);
      return chosen === null || chosen < 0 ? box.cancel : chosen;
    },
    open: ({ filters, ...options }) => show<string[]>('open', { ...options, types: filters?.flatMap(({ extensions }) => extensions) }),
    save({ title, startAt = '' }) {
      const [, startIn, name] = /^(?:(.*)\/)?(.*)$/s.exec(startAt) ?? [];
      return show<string>('save', { title, startIn, name });
    },
  };
}
