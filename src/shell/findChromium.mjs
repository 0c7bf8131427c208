// Finds the Chromium that the window, the agents' browser and the tests use.
import {
  accessSync,
  constants,
  existsSync,
  readFileSync,
  realpathSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { basename, delimiter, dirname, join } from 'node:path';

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
  linux: ['/usr/bin/chromium', '/opt/google/chrome/chrome'],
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

/** A snap may not write to the application's folder. Some systems start theirs by a small script, as Ubuntu does. */
const isSnap = path =>
  basename(realpathSync(path)) === 'snap' ||
  (statSync(path).size < 10_000 && readFileSync(path, 'latin1').includes('/snap/bin/'));

const suits = path => runs(path) && !isSnap(path);

/** With these values, programs that the system does not know cannot build a sandbox. */
const BARS = {
  'kernel/apparmor_restrict_unprivileged_userns': '1',
  'kernel/unprivileged_userns_clone': '0',
  'user/max_user_namespaces': '0',
};

/** Whether a downloaded browser would find no sandbox here, and refuse to start. Root's runs without one anyway. */
export function needsPackagedBrowser(settings = '/proc/sys', isRoot = process.getuid?.() === 0) {
  const isSet = ([name, value]) => {
    try {
      return readFileSync(join(settings, name), 'utf8').trim() === value;
    } catch {
      return false;
    }
  };
  return !isRoot && Object.entries(BARS).some(isSet);
}

/** The Chromium that the browser driver has downloaded for itself. */
function driversOwn() {
  if (needsPackagedBrowser()) return undefined;
  try {
    const require = createRequire(import.meta.url);
    // To load the driver would hold up each start, and double the host's memory. So its answer lies beside it, where it
    // goes with that version.
    const note = join(dirname(require.resolve('playwright-core/package.json')), '.own-chromium');
    const setting = String(process.env.PLAYWRIGHT_BROWSERS_PATH);
    const [notedSetting, noted] = existsSync(note) ? readFileSync(note, 'utf8').split('\n') : [];
    if (notedSetting === setting && isWhole(noted)) return noted;
    const program = require('playwright-core').chromium.executablePath();
    if (!isWhole(program)) return undefined;
    keep(note, `${setting}\n${program}`);
    return program;
  } catch {
    return undefined;
  }
}

/** A download that was broken off may have left the program without the rest. */
function isWhole(program) {
  const [folder] = /^.*chromium-\d+/.exec(program) ?? [];
  return runs(program) && (!folder || existsSync(join(folder, 'INSTALLATION_COMPLETE')));
}

function keep(note, text) {
  try {
    writeFileSync(note, text);
  } catch {
    // Whoever may not write there waits for the driver each time.
  }
}

function installed(environment, platform) {
  const names = NAMES[platform] ?? NAMES.linux;
  const onPath = (environment.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap(folder => names.map(name => join(folder, name)));
  return [...onPath, ...(PLACES[platform] ?? PLACES.linux)].find(suits);
}

/**
 * The setting, then PATH, then the usual places, then the driver's own; undefined when there is none. On a Mac the
 * driver's own comes first: while the user's browser shows the window, the system sends all links there, and none opens.
 * @returns {string | undefined}
 */
export function findChromium(environment = process.env, platform = process.platform) {
  const chosen = environment.ZORVANTA_CHROMIUM;
  if (chosen) return suits(chosen) ? chosen : undefined;
  return platform === 'darwin'
    ? (driversOwn() ?? installed(environment, platform))
    : (installed(environment, platform) ?? driversOwn());
}

/** Whether the driver's own Chromium should still be fetched although `findChromium` may find another. */
export function borrowsBrowser(environment = process.env, platform = process.platform) {
  return platform === 'darwin' && !environment.ZORVANTA_CHROMIUM && !driversOwn();
}

const CHROME = 'Google Chrome from https://www.google.com/chrome';

const ADVICE = {
  linux: `Install ${CHROME}. Your system's own package of Chromium will do as well (on Debian: sudo apt-get install chromium), but not a snap, which is what Ubuntu offers.`,
  darwin: `Install ${CHROME} into the Applications folder.`,
  win32: `Install ${CHROME}.`,
};

/** Says, for the user, why `findChromium` finds none. */
export function missingChromium(environment = process.env, platform = process.platform) {
  const chosen = environment.ZORVANTA_CHROMIUM;
  if (!chosen) {
    const advice = ADVICE[platform] ?? ADVICE.linux;
    return `Zorvanta needs Chrome or Chromium. ${advice} If you have one in another place, set ZORVANTA_CHROMIUM to the path of its program.`;
  }
  return runs(chosen)
    ? `ZORVANTA_CHROMIUM names a snap, which may not write to Zorvanta's folder: ${chosen}`
    : `ZORVANTA_CHROMIUM names no program that can be started: ${chosen}`;
}
