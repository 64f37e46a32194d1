/*
 * Makes the system start the program at login and for links of a scheme, by writing what each
 * platform reads: desktop entries, registry values, or on macOS a launch agent and a small
 * application. All three implementations build on the same `name` and `command`. No state is kept
 * in memory: `launchesAtLogin` looks for the very entry that `setLaunchAtLogin` writes or removes,
 * so a change made elsewhere shows too. The entries are found by `name`, so after a change of name
 * the earlier ones are no longer recognised.
 */
import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { windowsFolder } from '#shell/desktop/powershell';
import { mustRun, type System } from '#shell/desktop/system';
import type { Desktop } from '#shell/types';

/** The program as the system starts it by itself. */
export interface Program {
  /** The name under which the system keeps it. */
  readonly name: string;
  /** File and arguments that start the program. */
  readonly command: readonly string[];
}

type Startup = Pick<Desktop, 'setLaunchAtLogin' | 'launchesAtLogin' | 'registerScheme'>;

/** An argument of the key "Exec": quoted for the command, then escaped as a text of the file. */
const execArgument = (argument: string) =>
  `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;

function createLinuxStartup(system: System, { name, command }: Program): Startup {
  const { HOME = '', XDG_CONFIG_HOME, XDG_DATA_HOME } = system.environment;
  const id = name.toLowerCase();
  // `||` rather than `??`, so that a variable set to nothing also leads to the folder under HOME.
  // The name `Vesk` gives `autostart/vesk.desktop`.
  const atLogin = join(XDG_CONFIG_HOME || join(HOME, '.config'), 'autostart', `${id}.desktop`);
  // Replaces the whole file, so repeating it is harmless. `exec` is written as it stands and has
  // to be escaped beforehand.
  const writeEntry = async (file: string, exec: string, ...lines: string[]) => {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, ['[Desktop Entry]', 'Type=Application', `Name=${name}`, `Exec=${exec}`, ...lines, ''].join('\n'));
  };
  // An argument `a$b 5%` ends up as `"a\\$b 5%%"`: one backslash for the command's quoting,
  // doubled for the file, and the percent sign doubled because a single one begins a field code.
  const exec = command.map(execArgument).join(' ');
  return {
    setLaunchAtLogin: (on) =>
      // Started before the panel, the program would find no place for its tray icon.
      on ? writeEntry(atLogin, exec, 'X-KDE-autostart-after=panel', 'X-GNOME-Autostart-Delay=5') : rm(atLogin, { force: true }),
    launchesAtLogin: async () => existsSync(atLogin),
    async registerScheme(scheme) {
      const entry = `${id}-${scheme}.desktop`;
      const type = `x-scheme-handler/${scheme}`;
      const file = join(XDG_DATA_HOME || join(HOME, '.local/share'), 'applications', entry);
      // `%u`, which the desktop replaces with the link, is added after the escaping; passed
      // through `execArgument` it would become `%%u` and stay plain text.
      await writeEntry(file, `${exec} %u`, 'NoDisplay=true', `MimeType=${type};`);
      // Refers to the entry by its file name, so the file has to be written first.
      await mustRun(system, 'xdg-mime', ['default', entry, type]);
    },
  };
}

function createWindowsStartup(system: System, { name, command }: Program): Startup {
  const reg = `${windowsFolder(system)}\\System32\\reg.exe`;
  // Shared by query, add and delete, so that all three address the same value of the user's own
  // registry.
  const run = ['HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run', '/v', name];
  const commandLine = command.map((argument) => `"${argument}"`).join(' ');
  // `reg query` exits with 0 only if it finds the value. A missing one is an answer here and not
  // an error, hence `run` instead of `mustRun`.
  const launchesAtLogin = async () => (await system.run(reg, ['query', ...run])).code === 0;
  return {
    launchesAtLogin,
    // Deleting a missing value would make `reg` fail, so it is looked up first and switching off
    // twice does no harm. `/f` stops `reg` from asking before it overwrites or deletes.
    async setLaunchAtLogin(on) {
      if (on) await mustRun(system, reg, ['add', ...run, '/t', 'REG_SZ', '/d', commandLine, '/f']);
      else if (await launchesAtLogin()) await mustRun(system, reg, ['delete', ...run, '/f']);
    },
    // The presence of `URL Protocol` is what marks the key as a scheme; the command below it
    // receives the link in place of `%1`. A failure midway leaves the values already written.
    async registerScheme(scheme) {
      const key = `HKCU\\Software\\Classes\\${scheme}`;
      await mustRun(system, reg, ['add', key, '/ve', '/d', `URL:${name}`, '/f']);
      await mustRun(system, reg, ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
      await mustRun(system, reg, ['add', `${key}\\shell\\open\\command`, '/ve', '/d', `${commandLine} "%1"`, '/f']);
    },
  };
}

/**
 * `a&b` becomes `a&#38;b`. One pass handles all three characters, so the ampersands it inserts are
 * not escaped again. Quotes stay, which is fine in element text but would not be in an attribute.
 */
const xml = (text: string) => text.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);

function createMacStartup(system: System, { name, command }: Program): Startup {
  const { HOME = '' } = system.environment;
  const agent = join(HOME, 'Library/LaunchAgents', `${name.toLowerCase()}.plist`);
  return {
    launchesAtLogin: async () => existsSync(agent),
    // Only the file changes. The system reads this folder at login, so nothing is started or
    // stopped right away.
    async setLaunchAtLogin(on) {
      if (!on) return rm(agent, { force: true });
      await mkdir(dirname(agent), { recursive: true });
      const words = command.map((argument) => `<string>${xml(argument)}</string>`).join('');
      await writeFile(
        agent,
        `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>${xml(name.toLowerCase())}</string>
<key>ProgramArguments</key><array>${words}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`,
      );
    },
    /** Links reach only applications there, so a small one is made that passes them on as an argument. */
    async registerScheme(scheme) {
      const application = join(HOME, 'Applications', `${name} ${scheme}.app`);
      // Quoted twice: for the shell, where `it's` becomes `'it'\''s'`, and then by
      // `JSON.stringify` as a string of AppleScript. The link is known only when it is opened, so
      // `quoted form of` quotes it then. The final `&` lets the small application finish without
      // waiting for the program.
      const shellWords = command.map((argument) => `'${argument.replaceAll("'", "'\\''")}'`).join(' ');
      const script = `on open location link
do shell script ${JSON.stringify(shellWords)} & " " & quoted form of link & " > /dev/null 2>&1 &"
end open location`;
      const types = JSON.stringify([{ CFBundleURLName: name, CFBundleURLSchemes: [scheme] }]);
      await mkdir(dirname(application), { recursive: true });
      await mustRun(system, '/usr/bin/osacompile', ['-o', application, '-e', script]);
      // `osacompile` creates the application along with its `Info.plist`, so the schemes can be
      // entered only afterwards, and the application is opened last, when they are in place.
      await mustRun(system, '/usr/bin/plutil', ['-replace', 'CFBundleURLTypes', '-json', types, join(application, 'Contents/Info.plist')]);
      await mustRun(system, '/usr/bin/open', ['-g', application]);
    },
  };
}

/** How the system starts the program by itself: at login, and for links of its own scheme. */
export function createStartup(system: System, program: Program): Startup {
  if (system.platform === 'win32') return createWindowsStartup(system, program);
  return system.platform === 'darwin' ? createMacStartup(system, program) : createLinuxStartup(system, program);
}
