import hotkeyMap, { type KeyBinding, kbdFull } from '#configs/hotkeyMap';

type Bindings = typeof kbdFull;
type Titled = { [Name in keyof Bindings]: Bindings[Name] extends KeyBinding ? Name : never }[keyof Bindings];

/** The tooltip of what a key reaches too: its title, and in brackets the key that the user has for it now. */
export function qvTooltip(binding: Titled, title = kbdFull[binding].t): string {
  const comb = hotkeyMap[binding];
  return [title, comb && `(${comb})`].filter(Boolean).join(' ');
}
