import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { which } from '#shell/find-browser.mjs';

/** The computer as devices see it: where their programs and files lie. */
export interface Computer {
  readonly platform: 'linux' | 'darwin' | 'win32';
  /** Where a path of Windows lies. */
  path(path: string): string;
  which(name: string): string | false;
}

/**
 * This computer. A `drive` is a folder that stands for drive C: of a Windows computer: there the programs of devices, which exist
 * for Windows only, are tried on any other system.
 */
export function createComputer(drive?: string, platform: NodeJS.Platform = process.platform): Computer {
  const own = platform === 'linux' || platform === 'darwin' ? platform : 'win32';
  return {
    platform: drive ? 'win32' : own,
    path: (path) => (drive && /^c:/i.test(path) ? join(drive, ...path.slice(2).split(/[\\/]/)) : path),
    which: (name) => which(name) ?? false,
  };
}

/** The first file that fits a pattern, in which "*" stands for anything within one name. */
export function findFile(pattern: string): string | false {
  const [start = '', ...parts] = pattern.split(/[\\/]/);
  let found = [start || '/'];
  for (const part of parts) {
    const fits = new RegExp(
      `^${part
        .replace(/[.+^${}()|[\]\\]/g, '\\$&')
        .replaceAll('*', '.*')
        .replaceAll('?', '.')}$`,
      'i',
    );
    // The root of a drive needs its slash: without it, the folder that the program was started in is meant.
    found = found.flatMap((folder) =>
      (/[*?]/.test(part) ? namesIn(`${folder}/`).filter((name) => fits.test(name)) : [part]).map(
        (name) => `${folder === '/' ? '' : folder}/${name}`,
      ),
    );
  }
  return found.find((file) => existsSync(file)) ?? false;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).sort();
  } catch {
    return [];
  }
}
