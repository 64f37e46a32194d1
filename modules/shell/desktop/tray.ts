import type { System } from '#shell/desktop/system';
import { createLinuxTray } from '#shell/desktop/tray-linux';
import { createWindowsTray } from '#shell/desktop/tray-windows';
import type { Desktop } from '#shell/types';

export const createTray: (system: System, ...options: Parameters<Desktop['tray']>) => ReturnType<Desktop['tray']> = async (
  system,
  options,
) => {
  if (system.platform === 'win32') return createWindowsTray(system, options);
  return system.platform === 'linux' ? createLinuxTray(system, options) : undefined;
};
