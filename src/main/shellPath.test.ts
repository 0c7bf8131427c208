/*
 * Runs fixShellPath with small scripts in a temporary folder that play the user's login shell, and
 * looks at the PATH that results. Handing in an environment object leaves the PATH of the test
 * process alone. One test kills a whole host process to see that the shell it has started ends as
 * well.
 */
import { spawn } from 'node:child_process';
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fixShellPath } from './shellPath.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shell-'));
});
afterEach(() => rm(folder, { recursive: true }));

/** What a profile does before the shell runs the command that it was given. */
it.runIf(process.platform !== 'win32').each([
  { profile: 'PATH=/tools:/usr/bin', path: '/tools:/usr/bin:/own:/bin' },
  { profile: 'echo Welcome; PATH=/tools:/usr/bin', path: '/tools:/usr/bin:/own:/bin' },
  { profile: 'exit 0', path: '/own:/usr/bin:/bin' },
  { profile: 'sleep 60', path: '/own:/usr/bin:/bin', limit: 500 },
  // Some terminals there name a shell too, whose paths mean nothing to other programs.
  { profile: 'PATH=/tools:/usr/bin', path: '/own:/usr/bin:/bin', platform: 'win32' },
])('after a profile with "$profile", the search path is $path', async row => {
  const { profile, path, limit = 60_000, platform } = row;
  const shell = join(folder, 'shell');
  // The shell is called with -ilc and a command. The profile line runs first, so one that exits or
  // sleeps keeps the command from printing a path.
  await writeFile(shell, `#!/bin/sh\n${profile}\n[ "$1" = -ilc ] && PATH="$PATH" /usr/bin/env sh -c "$2"\n`);
  await chmod(shell, 0o700);
  const environment = { SHELL: shell, PATH: '/own:/usr/bin:/bin' };
  // Whoever waited for the limit, or for the shell that sleeps, would run out of the test's own time.
  await fixShellPath(environment, limit, platform);
  // The shell's folders come first and repeats are dropped: /tools:/usr/bin joined with
  // /own:/usr/bin:/bin gives /tools:/usr/bin:/own:/bin.
  expect(environment.PATH).toBe(path);
});

it('a login shell that hangs ends with a host that is killed', async () => {
  const shell = join(folder, 'shell');
  const started = join(folder, 'started');
  await writeFile(shell, `#!/bin/sh\necho $$ > ${started}\nsleep 600\n`);
  await chmod(shell, 0o700);
  const script = `
    const { fixShellPath } = await import(${JSON.stringify(import.meta.resolve('./shellPath.ts'))});
    await fixShellPath({ PATH: process.env.PATH, SHELL: ${JSON.stringify(shell)} }, 60_000);`;
  const host = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
  // A missing or still empty file gives 0, so the wait goes on until the shell has written its
  // process id.
  const id = await vi.waitUntil(async () => Number(await readFile(started, 'utf8').catch(() => '')), 10_000);
  // SIGKILL leaves the host no chance to clean up. Only the closing of its pipe can end the shell
  // in time, as the limit of 60 seconds is far off.
  host.kill('SIGKILL');
  // Signal 0 does not touch the process, it only asks whether it exists.
  await vi.waitFor(() => expect(() => process.kill(id, 0)).toThrow('ESRCH'), 5000);
});

it('changes nothing without a shell', async () => {
  const environment = { SHELL: join(folder, 'missing'), PATH: '/own' };
  await fixShellPath(environment);
  expect(environment.PATH).toBe('/own');
});
