// Finds the Chromium that the window, the agents' browser and the tests use. Runs on Node 18 and later.
import { accessSync, constants, existsSync, statSync } from 'node:fs';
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
  darwin: ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'].map(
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

/** The Chromium that the browser driver has downloaded for itself. */
function driversOwn() {
  try {
    const program = createRequire(import.meta.url)('playwright-core').chromium.executablePath();
    // A download that was broken off may have left the program without the rest.
    const [folder] = /^.*chromium-\d+/.exec(program) ?? [];
    return runs(program) && (!folder || existsSync(join(folder, 'INSTALLATION_COMPLETE')))
      ? program
      : undefined;
  } catch {
    return undefined;
  }
}

function installed(environment, platform) {
  const names = NAMES[platform] ?? NAMES.linux;
  const onPath = (environment.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap(folder => names.map(name => join(folder, name)));
  return [...onPath, ...(PLACES[platform] ?? PLACES.linux)].find(runs);
}

/**
 * The setting, then PATH, then the usual places, then the driver's own; undefined when there is none. On a Mac the
 * driver's own comes first: while the user's browser shows the window, the system sends all links there, and none opens.
 * @returns {string | undefined}
 */
export function findChromium(environment = process.env, platform = process.platform) {
  const chosen = environment.ZORVANTA_CHROMIUM;
  if (chosen) return runs(chosen) ? chosen : undefined;
  return platform === 'darwin'
    ? (driversOwn() ?? installed(environment, platform))
    : (installed(environment, platform) ?? driversOwn());
}

/** Whether the driver's own Chromium should still be fetched although `findChromium` may find another. */
export function borrowsBrowser(environment = process.env, platform = process.platform) {
  return platform === 'darwin' && !environment.ZORVANTA_CHROMIUM && !driversOwn();
}

/** Says, for the user, why `findChromium` finds none. */
export function missingChromium(environment = process.env) {
  const chosen = environment.ZORVANTA_CHROMIUM;
  return chosen
    ? `ZORVANTA_CHROMIUM names no program that can be started: ${chosen}`
    : 'Zorvanta needs Chromium or Chrome. Install one (on Debian: sudo apt-get install chromium), or set ZORVANTA_CHROMIUM to the path of its program.';
}
