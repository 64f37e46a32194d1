import { createLinuxDialogs } from '#shell/desktop/dialogs-linux';
import { createMacDialogs } from '#shell/desktop/dialogs-mac';
import { createScriptedDialogs } from '#shell/desktop/dialogs-scripted';
import { createWindowsDialogs } from '#shell/desktop/dialogs-windows';
import type { DialogMaker, System } from '#shell/desktop/system';
import type { Dialogs } from '#shell/types';

/** The folder over which a test of the whole program answers dialogs, see `dialogs-scripted`. */
export const answeredByTests = ({ VESK_DIALOGS }: System['environment']): string | undefined => VESK_DIALOGS;

function chooseMaker(system: System): DialogMaker {
  const folder = answeredByTests(system.environment);
  if (folder) return createScriptedDialogs(folder);
  if (system.platform === 'win32') return createWindowsDialogs(system);
  return system.platform === 'darwin' ? createMacDialogs(system) : createLinuxDialogs(system);
}

/** Dialogs of the system for users, or those that a test answers. */
export function createDialogs(system: System): Dialogs {
  const maker = chooseMaker(system);
  return {
    ...maker,
    // Closing a box never agrees: without a word about it, it counts as the last button.
    message: (box) => maker.message({ cancel: box.buttons.length - 1, ...box }),
  };
}
