// Finds the Chromium that the window, the agents' browser and the tests use. Runs on Node 18 and later.
import { accessSync, constants, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, join } from 'node:path';

const NAMES = {
  linux: [
    'google-chrome-stable',
    'google-chrome',
    'chromium',
    'chromium-browser',
    'microsoft-edge',
    'brave-browser',
  ],
  darwin: ['chromium'],
  win32: ['chrome.exe', 'chromium.exe', 'msedge.exe'],
};

const PLACES = {
  linux: ['/usr/bin/chromium', '/opt/google/chrome/chrome', '/snap/bin/chromium'],
  darwin: ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].map(
    name => `/Applications/${name}.app/Contents/MacOS/${name}`,
  ),
  win32: [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA]
    .filter(Boolean)
    .flatMap(root =>
      [
        'Google\\Chrome\\Application\\chrome.exe',
        'Chromium\\Application\\chrome.exe',
        'Microsoft\\Edge\\Application\\msedge.exe',
      ].map(path => join(root, path)),
    ),
};

const runs = path => {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
};

/** Where the browser driver keeps a Chromium that it downloaded itself. */
function driversOwn() {
  try {
    return createRequire(import.meta.url)('playwright-core').chromium.executablePath();
  } catch {
    return undefined;
  }
}

/**
 * The setting, then PATH, then the usual places, then the driver's own; undefined when there is none.
 * @returns {string | undefined}
 */
export function findChromium(environment = process.env) {
  const chosen = environment.ZORVANTA_CHROMIUM;
  if (chosen) return runs(chosen) ? chosen : undefined;
  const names = NAMES[process.platform] ?? NAMES.linux;
  const onPath = (environment.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap(folder => names.map(name => join(folder, name)));
  const found = [...onPath, ...(PLACES[process.platform] ?? PLACES.linux)].find(runs);
  if (found) return found;
  const own = driversOwn();
  return own && runs(own) ? own : undefined;
}

/** Says, for the user, why `findChromium` finds none. */
export function missingChromium(environment = process.env) {
  const chosen = environment.ZORVANTA_CHROMIUM;
  return chosen
    ? `ZORVANTA_CHROMIUM names no program that can be started: ${chosen}`
    : 'Zorvanta needs Chromium or Chrome. Install one (on Debian: sudo apt-get install chromium), or set ZORVANTA_CHROMIUM to the path of its program.';
}
