import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { FocusGroup, type FocusGroupOptions } from '../libs/focus-group.ts';
import { actionDropdown } from '../resources/components/action-dropdown.ts';

let end = () => {};
afterEach(() => {
  vi.useRealTimers();
  end();
});

const keybindings = { next: '↓', prev: '↑', first: 'home', last: 'end', pageUp: 'pgup', pageDown: 'pgdown' };

function list(texts: readonly string[], options: FocusGroupOptions = { keybindings }) {
  const members = texts.map((text) => {
    const member = document.createElement('button');
    member.textContent = text;
    return member;
  });
  document.body.append(...members);
  const stop = new FocusGroup(members, options).activate();
  end = () => {
    stop();
    for (const member of members) member.remove();
  };
  return { members, focused: () => members.indexOf(document.activeElement as HTMLButtonElement) };
}

test.each([
  ['{ArrowDown}', 2, 3, 3],
  ['{ArrowDown}', 6, 6, 0],
  ['{ArrowUp}', 0, 0, 6],
  ['{End}', 2, 6, 6],
  ['{Home}', 2, 0, 0],
  ['{PageUp}', 3, 0, 0],
  ['{PageUp}', 0, 0, 2],
  ['{PageDown}', 1, 6, 6],
  ['{PageDown}', 4, 6, 6], // fewer than a page are left
  ['{PageDown}', 6, 6, 0],
  ['{Shift>}{ArrowDown}{/Shift}', 2, 2, 2],
])('%s from member %i leads to %i, in a ring to %i', async (keys, from, to, inRing) => {
  for (const [wrap, expected] of [
    [false, to],
    [true, inRing],
  ] as const) {
    const { members, focused } = list([...'abcdefg'], { keybindings, wrap });
    members[from]?.focus();
    await userEvent.keyboard(keys);
    expect(focused()).toBe(expected);
    end();
  }
});

test('typed letters find a member; a pause begins anew; an open menu has the keys', async () => {
  const { members, focused } = list(['Adam', 'Nina', 'Norbert N.', 'Škola'], { stringSearch: true });
  members[0]?.focus();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }); // a busy machine may pause between two letters
  const unused: string[] = [];
  const onPress = ({ key }: KeyboardEvent) => unused.push(key);
  window.addEventListener('keypress', onPress);
  await userEvent.keyboard('no 1');
  window.removeEventListener('keypress', onPress);
  expect([focused(), unused]).toEqual([2, []]);
  vi.advanceTimersByTime(900);
  await userEvent.keyboard('k');
  expect(focused()).toBe(3);
  vi.useRealTimers();
  await userEvent.keyboard('{ArrowUp}');
  expect(focused()).toBe(2);
  actionDropdown.open(members[2], [{ label: 'a', callback: () => {} }]);
  members[2]?.focus();
  await userEvent.keyboard('{ArrowUp}');
  expect(focused()).not.toBe(1);
  actionDropdown.dropdown.close();
});
