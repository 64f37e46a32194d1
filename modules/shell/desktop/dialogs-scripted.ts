import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { DialogMaker } from '#shell/desktop/system';

/**
 * Dialogs that a test of the whole program answers, in place of a user. The environment variable VESK_DIALOGS names a
 * folder. Each dialog writes there what it asks, as `1.json`, `2.json` and so on, and stays open, like a real one, until
 * the test writes `1.answer` beside it: JSON with the text of a button, a path, a list of paths, or null for closing it.
 *
 *     {"dialog":"message","title":"Ukončiť","text":"Skutočne …?","buttons":["Áno","Nie"],"cancel":1}     "Nie"
 */
export function createScriptedDialogs(folder: string): DialogMaker {
  mkdirSync(folder, { recursive: true });

  const ask = async <T>(dialog: keyof DialogMaker, request: object): Promise<T> => {
    let number = 1;
    while (existsSync(join(folder, `${number}.json`))) number++;
    const file = join(folder, `${number}.json`);
    writeFileSync(`${file}.next`, JSON.stringify({ dialog, ...request }));
    renameSync(`${file}.next`, file);
    for (;;) {
      try {
        return JSON.parse(readFileSync(join(folder, `${number}.answer`), 'utf8')) as T;
      } catch {
        await wait(20); // not answered yet, or being written
      }
    }
  };

  return {
    async message(box) {
      const answer = await ask<string | null>('message', box);
      const chosen = answer === null ? box.cancel : box.buttons.indexOf(answer);
      if (chosen < 0) throw new Error(`no button "${answer}" in the dialog "${box.title}", only ${box.buttons.join(', ')}`);
      return chosen;
    },
    async open(options) {
      const answer = await ask<string | string[] | null>('open', options);
      return typeof answer === 'string' ? [answer] : answer;
    },
    save: (options) => ask<string | null>('save', options),
  };
}
