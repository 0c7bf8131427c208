import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';

const LIMIT_MS = 3000;

let fixed: Promise<void> | undefined;

/** Whoever looks for a tool of the user's waits for it. */
export function shellPathFixed(): Promise<void> {
  fixed ??= fixShellPath();
  return fixed;
}

/**
 * Takes over the search path of the user's login shell. An application that the desktop has started does not have
 * it, and would miss tools such as adb. A shell that fails changes nothing.
 */
export async function fixShellPath(
  environment = process.env,
  limit = LIMIT_MS,
  platform: string = process.platform,
): Promise<void> {
  if (platform === 'win32') return;
  const output = await runLoginShell(environment, limit).catch(() => '');
  // Whatever the user's profile prints comes first.
  const shellPath = output.trim().split('\n').at(-1);
  if (!shellPath) return;
  // What only this process had stays: `npm start` puts the project's own tools there.
  const folders = [...shellPath.split(delimiter), ...(environment.PATH ?? '').split(delimiter)];
  environment.PATH = [...new Set(folders.filter(Boolean))].join(delimiter);
}

/**
 * Runs beside the login shell and ends it, with everything that the user's profile has started, as soon as the host
 * closes the pipe between them. The death of the host closes it too. Not every shell writes its own $PATH with colons,
 * but all of them hand it on in that form.
 */
const GUARD = '"$0" -ilc "printenv PATH" < /dev/null & exec > /dev/null; read _; kill -9 0';

async function runLoginShell(environment: NodeJS.ProcessEnv, limit: number): Promise<string> {
  const guard = spawn('/bin/sh', ['-c', GUARD, environment.SHELL || '/bin/zsh'], {
    env: environment,
    stdio: ['pipe', 'pipe', 'ignore'],
    // An interactive shell takes over the terminal of its session, and Ctrl+C would no longer reach the host.
    detached: true,
  });
  await once(guard, 'spawn');
  try {
    return await Promise.race([text(guard.stdout), pause(limit, '', { ref: false })]);
  } finally {
    guard.stdin.destroy();
  }
}
