/** What decides where a program keeps its files: `process.platform`, `process.env` and the user's home folder. */
export interface System {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly home: string;
}

function applicationData({ platform, env, home }: System): string {
  if (platform === 'win32') return env.APPDATA || `${home}/AppData/Roaming`;
  if (platform === 'darwin') return `${home}/Library/Application Support`;
  return env.XDG_CONFIG_HOME || `${home}/.config`;
}

const isAbsolute = (path: string) => /^([a-z]:)?[\\/]/i.test(path);

/**
 * The folder of everything the program keeps for this user: settings, logs, and the data of a practice server
 * that runs without options. The host names its folder to the server that it starts in VESK_USER_DATA.
 */
export function userDataFolder(system: System, chosen = system.env.VESK_USER_DATA): string {
  if (chosen && isAbsolute(chosen)) return chosen;
  return `${applicationData(system)}/${chosen || 'Vesk'}`;
}
