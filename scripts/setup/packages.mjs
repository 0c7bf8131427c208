// Installs the project's packages, among them the Node on which the project runs.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  isNoted,
  lockedPackages,
  networkAdvice,
  note,
  packagesFolder,
  projectFolder,
  run,
} from './installing.mjs';

/** The Node that comes with the packages. Where there is none, as for Windows on ARM, the user's own has to do. */
export function projectNode() {
  const [system, program] = process.platform === 'win32' ? ['win', 'node.exe'] : [process.platform, 'node'];
  const builds = Object.keys(lockedPackages[''].optionalDependencies);
  const build = builds.find(name => name.endsWith(`-${system}-${process.arch}`));
  if (build) return join(packagesFolder, build, 'bin', program);
  if (Number.parseInt(process.versions.node, 10) >= 24) return process.execPath;
  throw new Error(
    'On this system Zorvanta needs Node.js 24 or later. Install it from https://nodejs.org, then run the same command again.',
  );
}

/** Installs the packages when they are missing or the lock file has changed since. */
export async function ensurePackages() {
  const node = projectNode();
  if (isNoted('installed') && !missingParts().length) return;
  console.log('Installing packages…');
  // npm writes this file last. It cannot mend what was broken off before, only begin anew; and where all is there, it
  // must not begin anew, since that deletes the Node that may run this script.
  const isWhole = existsSync(join(packagesFolder, '.package-lock.json'));
  const succeeded = await runNpm(isWhole ? ['install', '--no-save'] : ['ci']);
  if (succeeded && missingParts().length) await addMissingParts(node);
  const missing = succeeded ? missingParts() : [];
  if (!succeeded || missing.length) {
    throw new Error(
      [
        '\nNot all packages could be installed.',
        ...missing.map(path => `Missing: ${path}`),
        networkAdvice(),
        'If nothing else helps, delete the folder node_modules, then run the same command again.',
      ].join('\n'),
    );
  }
  note('installed');
}

/**
 * What is made for this system alone and is not there. npm calls it a success when it could not download such a part,
 * or when its own Node is too old for one, although the project runs on another.
 */
function missingParts() {
  return Object.entries(lockedPackages)
    .filter(
      ([, { os, cpu, libc }]) =>
        os?.includes(process.platform) && cpu?.includes(process.arch) && !libc?.includes('musl'),
    )
    .map(([path]) => path)
    .filter(path => !existsSync(join(projectFolder, path)));
}

/** The user's npm would leave them out again, so the newest one does it, on the project's own Node. */
async function addMissingParts(node) {
  const folder = join(packagesFolder, '.cache', 'npm');
  if (!(await runNpm(['install', '--prefix', folder, 'npm@11']))) return;
  const npm = join(folder, 'node_modules', 'npm', 'bin', 'npm-cli.js');
  await runUntilStopped(node, [npm, 'install', '--no-save', ...OPTIONS]);
}

const OPTIONS = [
  // Warnings would speak of the Node that installs, while the project runs on its own.
  '--loglevel=error',
  '--no-audit',
  '--no-fund',
  // The user's settings may leave these out.
  '--include=dev',
  '--include=optional',
  // By itself npm is silent for more than a minute before it says that nothing can be reached.
  '--fetch-retry-mintimeout=1000',
  '--fetch-retry-maxtimeout=5000',
];

function runNpm(action) {
  const options = [...action, ...OPTIONS];
  const npm = process.env.npm_execpath;
  return npm
    ? runUntilStopped(process.execPath, [npm, ...options])
    : runUntilStopped(`npm ${options.map(option => `"${option}"`).join(' ')}`, [], { shell: true });
}

/** After Ctrl+C npm would go on to the end, only to take everything back, and get in the way of the next start. */
async function runUntilStopped(program, options, settings) {
  const stopping = new AbortController();
  const stop = () => {
    stopping.abort();
    process.exit(130);
  };
  process.once('SIGINT', stop);
  const succeeded = await run(program, options, {
    ...settings,
    signal: stopping.signal,
    killSignal: 'SIGKILL',
  });
  process.off('SIGINT', stop);
  return succeeded;
}
