// Plain JavaScript, because the start script uses it before any package is installed.
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable', 'microsoft-edge'];
const PLACES = {
  linux: ['/usr/bin', '/usr/local/bin', '/snap/bin', '/opt/google/chrome', '/opt/microsoft/msedge'],
  darwin: [],
  win32: [],
};
const FILES = {
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: ['ProgramW6432', 'ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData']
    .map((name) => process.env[name])
    .filter(Boolean)
    .flatMap((folder) => [join(folder, 'Google/Chrome/Application/chrome.exe'), join(folder, 'Microsoft/Edge/Application/msedge.exe')]),
};

const runs = (file) => {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
};

/** The path of a program on the search path, or undefined. */
export const which = (name) =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, process.platform === 'win32' && !name.endsWith('.exe') ? `${name}.exe` : name))
    .find(runs);

/** A Chromium, Chrome or Edge: the one set in VESK_BROWSER, else on the search path, else in the usual places. */
export function findBrowser(set = process.env.VESK_BROWSER) {
  if (set) return runs(set) ? set : undefined;
  return (
    NAMES.map(which).find(Boolean) ??
    (PLACES[process.platform] ?? []).flatMap((folder) => NAMES.map((name) => join(folder, name))).find(runs) ??
    (FILES[process.platform] ?? []).find(runs)
  );
}

/**
 * What the program's browser goes without. A page that was left is gone, with its listeners; none is loaded before it is asked for. Local
 * programs and devices, which own pages and those of the authorities speak to, stay within reach. Nobody has the address line, and its pages
 * take longer than the browser's own start.
 */
export const SWITCHED_OFF = [
  ...['Translate', 'MediaRouter', 'OptimizationHints', 'AutofillServerCommunication', 'BackForwardCache', 'Prerender2'],
  ...['LocalNetworkAccessChecks', 'WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'],
];
