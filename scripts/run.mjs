// Where every npm script begins. It sets the machine up if need be and hands over to the project's own Node.
// Runs on Node 18 and later, because a new user has no other yet.
import { spawn } from 'node:child_process';
import * as nodeModule from 'node:module';
import { delimiter, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureChromium, ensurePackages, projectFolder, projectNode } from './setup.mjs';

const NEEDS_CHROMIUM = new Set(['start', 'test', 'stand', 'bench']);

const [command, ...options] = process.argv.slice(2);
const script = join(projectFolder, 'scripts', `${command}.ts`);

try {
  await ensurePackages();
  if (NEEDS_CHROMIUM.has(command)) await ensureChromium();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}

// Tools that the scripts start find the project's Node and binaries first, also outside npm.
process.env.PATH = join(projectFolder, 'node_modules', '.bin') + delimiter + process.env.PATH;

// Compiled code is kept from run to run: the window opens sooner, and the host needs less memory.
process.env.NODE_COMPILE_CACHE ??= join(projectFolder, 'node_modules', '.cache', 'compiled');
nodeModule.enableCompileCache?.();

if (Number.parseInt(process.versions.node, 10) >= 24) {
  process.argv.splice(1, 2, script);
  await import(pathToFileURL(script).href);
} else {
  const child = spawn(projectNode(), [script, ...options], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
  child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
}
