// What `npm start` and `npm test` need on a new machine: the packages, and a Chromium.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findChromium, missingChromium } from '../src/shell/findChromium.mjs';

export const projectFolder = fileURLToPath(new URL('..', import.meta.url));
const packages = join(projectFolder, 'node_modules');
const stamp = join(packages, '.installed-for');

export const projectNode = () =>
  join(packages, 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node');

/** Installs the packages when they are missing or the lock file has changed since. */
export async function ensurePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(projectFolder, 'package-lock.json')))
    .digest('hex');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('Installing packages…');
  // A clean install deletes what is there, the Node that runs this script included; only a new checkout gets one.
  const action = existsSync(packages) ? ['install', '--no-save'] : ['ci'];
  // Warnings would speak of the Node that installs, while the project runs on its own.
  const options = [...action, '--loglevel=error', '--no-audit', '--no-fund'];
  const npm = process.env.npm_execpath;
  const installed = npm
    ? await run(process.execPath, [npm, ...options])
    : await run('npm', options, { shell: process.platform === 'win32' });
  if (!installed || !existsSync(projectNode()))
    throw new Error(
      'The packages could not be installed: see the lines above, then run the same command again.',
    );
  writeFileSync(stamp, lock);
}

/** Installs a Chromium where there is none: the system's package as root on Debian, else the driver's own download. */
export async function ensureChromium() {
  if (findChromium()) return;
  // The user has chosen one, so installing another would not help.
  if (process.env.ZORVANTA_CHROMIUM) throw new Error(missingChromium());
  console.log('Installing Chromium…');
  if (existsSync('/usr/bin/apt-get') && process.getuid?.() === 0) {
    const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    await run('apt-get', ['update', '-qq'], { env: environment });
    await run('apt-get', ['install', '-y', '-qq', 'chromium'], {
      env: environment,
      stdio: ['ignore', 'ignore', 'inherit'],
    });
  } else {
    await run(projectNode(), [join(packages, 'playwright-core', 'cli.js'), 'install', 'chromium']);
  }
  if (!findChromium()) throw new Error(missingChromium());
}

/** Whether the program could be started and ended well. */
function run(program, options, settings = {}) {
  return new Promise(resolve => {
    const child = spawn(program, options, { cwd: projectFolder, stdio: 'inherit', ...settings });
    child.on('error', () => resolve(false));
    child.on('exit', code => resolve(code === 0));
  });
}
