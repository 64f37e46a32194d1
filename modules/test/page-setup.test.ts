import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import type { Host } from '../host.ts';
import { pageSetup } from '../page-setup.ts';

const control = { key: 'Control', ctrlKey: true };
const p = { key: 'p', code: 'KeyP', ctrlKey: true, altKey: true };
/** On Windows a Slovak keyboard has a sign there. */
const sign = { key: "'", code: 'KeyP', altGraph: true };

test.each<[string, number, readonly object[]]>([
  ['Ctrl+Alt+P', 1, [control, { key: 'Alt', ctrlKey: true, altKey: true }, p]],
  ['Ctrl+Alt+P where AltGr types a sign', 1, [control, { key: 'Alt', ctrlKey: true, altKey: true }, sign]],
  ['the sign', 0, [control, { key: 'AltGraph', altGraph: true }, sign]],
  ['Ctrl+Alt+P behind the sign', 1, [{ key: 'AltGraph', altGraph: true }, sign, control, sign]],
  ['Ctrl+P', 0, [control, { key: 'p', code: 'KeyP', ctrlKey: true }]],
])('%s asks for help %i times', (_keys, times, presses) => {
  const host = { options: { hostname: 'pc', 'devtools.enable': false }, versionInfo: '1' } as unknown as Host;
  const sent: string[] = [];
  const listeners: ((press: object) => void)[] = [];
  runInNewContext(pageSetup(host), {
    addEventListener: (type: string, run: (press: object) => void) => {
      if (type === 'keydown') listeners.push(run);
    },
    localStorage: {},
    navigator: { platform: 'Win32' },
    host: { send: (channel: string) => sent.push(channel) },
  });
  const others = { preventDefault: () => {}, stopImmediatePropagation: () => {} };
  for (const press of presses) {
    const getModifierState = () => 'altGraph' in press;
    listeners[0]?.({ ctrlKey: false, altKey: false, metaKey: false, shiftKey: false, ...press, ...others, getModifierState });
  }
  expect(sent).toEqual(Array(times).fill('support-key'));
});
