import type { System } from '#shell/desktop/system';
import { createLinuxTray } from '#shell/desktop/tray-linux';
import type { Desktop } from '#shell/types';

export const createTray = async (system: System, options: Parameters<Desktop['tray']>[0]): ReturnType<Desktop['tray']> =>
  system.platform === 'linux' ? createLinuxTray(system, options) : undefined;
