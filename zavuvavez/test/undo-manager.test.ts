import { expect, test } from 'vitest';
import { UndoManager } from 'zavuvavez/undo-manager';

/** Adds "a", "b", "c"; "<" and ">" undo and redo, "=x" puts x in place of the last one. */
function after(steps: string, limit = 0): string {
  const done: string[] = [];
  const manager = new UndoManager<{ name: string; undo(): void; redo(): void }>();
  manager.setLimit(limit);
  const command = (name: string) => ({ name, undo: () => done.push(`-${name}`), redo: () => done.push(`+${name}`) });
  for (const [step] of steps.matchAll(/=?./g)) {
    if (step === '<') manager.undo();
    else if (step === '>') manager.redo();
    else manager.add(command(step.slice(-1)), step.startsWith('='));
  }
  const names = manager.commands.map(({ name }) => name);
  return `${names.slice(0, manager.index + 1).join('')}|${names.slice(manager.index + 1).join('')} ${done.join(' ')}`.trim();
}

test.each([
  ['abc<<d', 0, 'ad| -c -b'],
  ['abc<=d', 0, 'ad| -c'],
  ['=a', 0, 'a|'],
  ['abcd', 3, 'bcd|'],
  ['ab<<<>>>', 0, 'ab| -b -a +a +b'],
])('%s', (steps, limit, expected) => expect(after(steps, limit)).toBe(expected));

test('what a command changes while it is undone is no new one, and one that fails ends nothing', () => {
  const manager = new UndoManager();
  manager.add({});
  manager.add({ undo: () => manager.add({}) }).undo();
  expect([manager.commands.length, manager.index]).toEqual([2, 0]);
  manager.add({
    undo() {
      throw new Error('failed');
    },
  });
  expect(() => manager.undo()).toThrow('failed');
  expect([manager.index, manager.add({}).index]).toEqual([1, 2]);
});
