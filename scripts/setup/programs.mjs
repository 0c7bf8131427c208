// Installs programs beside the packages: a Chromium where there is none, and adb.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  borrowsBrowser,
  findChromium,
  missingChromium,
  needsPackagedBrowser,
} from '../../src/shell/findChromium.mjs';
import { isNoted, networkAdvice, note, packagesFolder, run } from './installing.mjs';
import { projectNode } from './packages.mjs';

/** Installs a Chromium where there is none: the system's package as root on Debian, else the driver's own download. */
export async function ensureChromium() {
  const found = findChromium();
  // Tried once: where the download is barred, no later start has to wait for it.
  if (found && (isNoted('chromium') || !borrowsBrowser())) return;
  // The user has chosen one, or has to install one: no download would help.
  if (process.env.ZORVANTA_CHROMIUM || needsPackagedBrowser()) throw new Error(missingChromium());
  console.log('Installing Chromium…');
  if (installsSystemPackages && !isUbuntu()) await installSystemPackage('chromium');
  else await downloadChromium();
  if (!findChromium()) throw new Error(`${missingChromium()}\n${networkAdvice()}`);
  note('chromium');
}

/** For tests with phones and for the stand. Without it all else works, and those who need it say so. */
export async function ensureAdb() {
  // Tried once: where it cannot be installed, no later start has to wait for it.
  if (!installsSystemPackages || existsSync('/usr/bin/adb') || isNoted('adb')) return;
  console.log('Installing adb…');
  await installSystemPackage('adb');
  note('adb');
}

const installsSystemPackages = existsSync('/usr/bin/apt-get') && process.getuid?.() === 0;

/** There the package of Chromium is a snap, which cannot show the window. */
const isUbuntu = () => /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'));

async function installSystemPackage(name) {
  const environment = { DEBIAN_FRONTEND: 'noninteractive' };
  // A machine that has just started often installs its own updates at that moment.
  const patiently = ['-qq', '-o', 'DPkg::Lock::Timeout=300'];
  await run('apt-get', ['update', ...patiently], { env: environment });
  await run('apt-get', ['install', '-y', ...patiently, name], {
    env: environment,
    stdio: ['ignore', 'ignore', 'inherit'],
  });
}

async function downloadChromium() {
  const installer = join(packagesFolder, 'playwright-core', 'cli.js');
  // A bare server lacks the libraries that every desktop has.
  if (installsSystemPackages) await run(projectNode(), [installer, 'install-deps', 'chromium']);
  await run(projectNode(), [installer, 'install', '--no-shell', 'chromium']);
}
