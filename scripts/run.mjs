// Where every npm script begins. It installs the packages if need be and hands over to the Node among them.
// Up to there it runs on Node 18 and later, because a new user has no other yet.
import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import * as nodeModule from 'node:module';
import { delimiter, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { projectFolder } from './setup/installing.mjs';
import { ensurePackages, projectNode } from './setup/packages.mjs';

const NEEDS_CHROMIUM = new Set(['start', 'test', 'stand', 'bench']);
const NEEDS_ADB = new Set(['test', 'stand', 'bench']);

// Before the packages are installed anew, which may delete it.
const runningNode = realpathSync.native(process.execPath);
await orEnd(ensurePackages);
const node = projectNode();

// Another Node would often do, but a Mac's keychain asks for a password when another program wants what this one stored.
if (runningNode === realpathSync.native(node)) await runScript();
else handOver();

async function runScript() {
  // Tools that the scripts start find the project's binaries and Node first, also outside npm. Older versions of npm
  // install no link to that Node among the binaries.
  process.env.PATH = [join(projectFolder, 'node_modules', '.bin'), dirname(node), process.env.PATH].join(
    delimiter,
  );
  // Compiled code is kept from run to run: the window opens sooner, and the host needs less memory.
  process.env.NODE_COMPILE_CACHE ??= join(projectFolder, 'node_modules', '.cache', 'compiled');
  nodeModule.enableCompileCache();

  const command = process.argv[2];
  const { ensureAdb, ensureChromium } = await import('./setup/programs.mjs');
  if (NEEDS_CHROMIUM.has(command)) await orEnd(ensureChromium);
  if (NEEDS_ADB.has(command)) await orEnd(ensureAdb);

  const script = join(projectFolder, 'scripts', `${command}.ts`);
  process.argv.splice(1, 2, script);
  await import(pathToFileURL(script).href);
}

function handOver() {
  const child = spawn(node, process.argv.slice(1), { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    // A console of Windows tells both by itself, and a signal from here would end the child at once there.
    process.on(signal, () => process.platform === 'win32' || child.kill(signal));
  }
  child.on('exit', code => process.exit(code ?? 1));
}

/** What has failed is told in words for the user: where in the code it happened would not help. */
async function orEnd(step) {
  try {
    await step();
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    process.exit(1);
  }
}
