// What `npm start` and `npm test` need on a new machine: the packages, and a Chromium.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { borrowsBrowser, findChromium, missingChromium } from '../src/shell/findChromium.mjs';

export const projectFolder = fileURLToPath(new URL('..', import.meta.url));
const packages = join(projectFolder, 'node_modules');

/** Each says for which lock file and system that was installed. */
const PACKAGES_STAMP = join(packages, '.installed-for');
const CHROMIUM_STAMP = join(packages, '.chromium-for');
const ADB_STAMP = join(packages, '.adb-for');

const wanted = createHash('sha256')
  .update(readFileSync(join(projectFolder, 'package-lock.json')))
  .update(process.platform + process.arch)
  .digest('hex');
const isCurrent = stamp => existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted;

const PROXY_HINT =
  "Behind a company's proxy, set HTTPS_PROXY to its address first: the system's own setting is not read.";

/** The Node that comes with the packages. Where there is none, as for Windows on ARM, the user's own has to do. */
export function projectNode() {
  const [system, program] = process.platform === 'win32' ? ['win', 'node.exe'] : [process.platform, 'node'];
  const { optionalDependencies } = JSON.parse(readFileSync(join(projectFolder, 'package.json'), 'utf8'));
  const build = Object.keys(optionalDependencies).find(name => name.endsWith(`-${system}-${process.arch}`));
  if (build) return join(packages, build, 'bin', program);
  if (Number.parseInt(process.versions.node, 10) >= 24) return process.execPath;
  throw new Error(
    'On this system Zorvanta needs Node.js 24 or later. Install it from https://nodejs.org, then run the same command again.',
  );
}

/** Installs the packages when they are missing or the lock file has changed since. */
export async function ensurePackages() {
  const node = projectNode();
  if (isCurrent(PACKAGES_STAMP)) return;
  console.log('Installing packages…');
  // A clean install deletes what is there, the Node that runs this script included; only a new checkout gets one.
  const action = existsSync(packages) ? ['install', '--no-save'] : ['ci'];
  // Warnings would speak of the Node that installs, while the project runs on its own.
  const options = [...action, '--loglevel=error', '--no-audit', '--no-fund'];
  const npm = process.env.npm_execpath;
  const installed = npm
    ? await run(process.execPath, [npm, ...options])
    : await run(`npm ${options.join(' ')}`, [], { shell: true });
  // npm calls it a success when it cannot download what only some systems need, such as this Node.
  if (!installed || !existsSync(node)) {
    // By hand, npm runs on the user's own Node. Windows does not replace the project's while it runs this script.
    throw new Error(
      `Not all packages could be installed. Run "npm install --no-save", then the same command again.\n${PROXY_HINT}`,
    );
  }
  writeFileSync(PACKAGES_STAMP, wanted);
}

/** Installs a Chromium where there is none: the system's package as root on Debian, else the driver's own download. */
export async function ensureChromium() {
  const found = findChromium();
  // Tried once: where the download is barred, no later start has to wait for it.
  if (found && (isCurrent(CHROMIUM_STAMP) || !borrowsBrowser())) return;
  // The user has chosen one, so installing another would not help.
  if (process.env.ZORVANTA_CHROMIUM) throw new Error(missingChromium());
  console.log('Installing Chromium…');
  if (installsSystemPackages()) await installSystemPackage('chromium');
  else {
    const installer = join(packages, 'playwright-core', 'cli.js');
    await run(projectNode(), [installer, 'install', '--no-shell', 'chromium']);
  }
  if (!findChromium()) throw new Error(`${missingChromium()}\n${PROXY_HINT}`);
  writeFileSync(CHROMIUM_STAMP, wanted);
}

/** For tests with phones and for the stand. Without it all else works, and those who need it say so. */
export async function ensureAdb() {
  // Tried once: where it cannot be installed, no later start has to wait for it.
  if (!installsSystemPackages() || existsSync('/usr/bin/adb') || isCurrent(ADB_STAMP)) return;
  console.log('Installing adb…');
  await installSystemPackage('adb');
  writeFileSync(ADB_STAMP, wanted);
}

const installsSystemPackages = () => existsSync('/usr/bin/apt-get') && process.getuid?.() === 0;

async function installSystemPackage(name) {
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  // A machine that has just started often installs its own updates at that moment.
  const patiently = ['-qq', '-o', 'DPkg::Lock::Timeout=300'];
  await run('apt-get', ['update', ...patiently], { env: environment });
  await run('apt-get', ['install', '-y', ...patiently, name], {
    env: environment,
    stdio: ['ignore', 'ignore', 'inherit'],
  });
}

/** Whether the program could be started and ended well. */
function run(program, options, settings = {}) {
  return new Promise(resolve => {
    const child = spawn(program, options, { cwd: projectFolder, stdio: 'inherit', ...settings });
    child.on('error', () => resolve(false));
    child.on('exit', code => resolve(code === 0));
  });
}
