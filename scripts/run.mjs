// Where every npm script begins. It sets the machine up if need be and hands over to the project's own Node.
// Runs on Node 18 and later, because a new user has no other yet.
import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import * as nodeModule from 'node:module';
import { delimiter, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureAdb, ensureChromium, ensurePackages, projectFolder, projectNode } from './setup.mjs';

const NEEDS_CHROMIUM = new Set(['start', 'test', 'stand', 'bench']);
const NEEDS_ADB = new Set(['test', 'stand', 'bench']);

const [command, ...options] = process.argv.slice(2);
const script = join(projectFolder, 'scripts', `${command}.ts`);
// Before the packages are installed anew, which may delete it.
const runningNode = realpathSync.native(process.execPath);

try {
  await ensurePackages();
  if (NEEDS_CHROMIUM.has(command)) await ensureChromium();
  if (NEEDS_ADB.has(command)) await ensureAdb();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}

const node = projectNode();
// Tools that the scripts start find the project's binaries and Node first, also outside npm. Older versions of npm
// install no link to that Node among the binaries.
process.env.PATH = [join(projectFolder, 'node_modules', '.bin'), dirname(node), process.env.PATH].join(
  delimiter,
);

// Compiled code is kept from run to run: the window opens sooner, and the host needs less memory.
process.env.NODE_COMPILE_CACHE ??= join(projectFolder, 'node_modules', '.cache', 'compiled');

// Another Node would do, but a Mac's keychain asks for a password when another program wants what this one stored.
if (runningNode === realpathSync.native(node)) {
  nodeModule.enableCompileCache();
  process.argv.splice(1, 2, script);
  await import(pathToFileURL(script).href);
} else {
  const child = spawn(node, [script, ...options], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    // A console of Windows tells both by itself, and a signal from here would end the child at once there.
    process.on(signal, () => process.platform === 'win32' || child.kill(signal));
  }
  child.on('exit', code => process.exit(code ?? 1));
}
