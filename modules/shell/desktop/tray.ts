import type { System } from '#shell/desktop/system';
import { createWindowsTray } from '#shell/desktop/tray-windows';
import type { Desktop } from '#shell/types';

export const createTray: (system: System, ...options: Parameters<Desktop['tray']>) => ReturnType<Desktop['tray']> = async (
  system,
  options,
) => {
  if (system.platform === 'win32') return createWindowsTray(system, options);
  if (system.platform !== 'linux') return undefined;
  const { createLinuxTray } = await import('#shell/desktop/tray-linux'); // with libraries that nothing else needs
  return createLinuxTray(system, options);
};
