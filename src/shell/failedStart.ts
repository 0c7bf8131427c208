// Why Chromium has opened no window, in words for the user.
import { existsSync, readlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { APPLICATION_NAME } from '@zorvanta/shared/settings';
import type { Chromium, ChromiumExit } from './chromium.ts';
import { ShellError, WindowClosedError } from './shell.ts';

const END_LIMIT_MS = 3000;

/**
 * How Chromium ends when another one has its profile, and also when it cannot write there: 21, or 0 after it has handed
 * over to the other. On Windows, 0 is as well how one ends that starts itself anew.
 */
const WITHOUT_PROFILE = process.platform === 'win32' ? [21] : [0, 21];

const RUNNING = `${APPLICATION_NAME} is running already.`;

const ENDED = 'Chromium ended before the window opened.';

/** It then never had a window that the user could have closed. */
const ENDED_BY_ITSELF = [
  'Chromium ended by itself before the window opened.',
  `Start ${APPLICATION_NAME} again, from a terminal without administrator's rights.`,
  'If that does not help, set ZORVANTA_CHROMIUM to the path of another Chromium or Chrome.',
].join(' ');

const NO_SANDBOX = [
  'This system does not let Chromium lock its pages into a sandbox: it bars "user namespaces" to this program.',
  `${APPLICATION_NAME} does not start without that protection.`,
  "Install Google Chrome's own package from https://www.google.com/chrome, or another Chromium for which your system",
  'has a sandbox profile. On Debian, "sudo apt-get install chromium-sandbox" is enough.',
  `Then start ${APPLICATION_NAME} again.`,
].join(' ');

const SILENT = [
  'Chromium does not answer. Mostly a policy is the reason that forbids remote debugging, by which the window is shown:',
  'the page chrome://policy in that browser then lists RemoteDebuggingAllowed as false.',
  'Ask whoever manages this computer to allow it, or set ZORVANTA_CHROMIUM to the path of a browser without that policy.',
  `Without such a policy, start ${APPLICATION_NAME} again: the computer may have been too busy.`,
].join(' ');

/** Messages to Chromium fail a moment before it has ended, and only its end tells why. */
export async function explainFailure(
  failure: unknown,
  { answered, exited }: Chromium,
  profile: string,
): Promise<unknown> {
  const exit = await Promise.race([exited, pause(END_LIMIT_MS)]);
  if (!exit) return failure;
  if (exit.code === 0 && (await answered)) return new WindowClosedError();
  return new ShellError(explainExit(exit, profile));
}

function explainExit({ code, words, silent }: ChromiumExit, profile: string): string {
  if (words.includes('No usable sandbox')) return NO_SANDBOX;
  const machine = holderOf(profile);
  if (machine && machine !== hostname()) {
    return `${APPLICATION_NAME} works with your data on another computer, ${machine}. End it there. If it does not run there any more, delete ${lockOf(profile)} and start again.`;
  }
  if (machine && WITHOUT_PROFILE.includes(code ?? -1)) return RUNNING;
  if (code === 0) return ENDED_BY_ITSELF;
  return `${silent ? SILENT : ENDED}\n${readable(words)}`.trim();
}

const lockOf = (profile: string): string => join(profile, 'SingletonLock');

/** The machine whose Chromium works with this profile. */
function holderOf(profile: string): string | undefined {
  // On Windows the lock is a file that goes with its process.
  if (existsSync(join(profile, 'lockfile'))) return hostname();
  try {
    // Elsewhere it names machine and process, and outlives one that was killed.
    const [, machine, id] = /^(.+)-(\d+)$/.exec(readlinkSync(lockOf(profile))) ?? [];
    if (machine === hostname()) process.kill(Number(id), 0);
    return machine;
  } catch {
    return undefined;
  }
}

/** Without what Chromium says at every start on a machine without a desktop, and without the addresses of a crash. */
function readable(words: string): string {
  const lines = words.split('\n').filter(line => !/:ERROR:dbus\/|^#\d+ 0x/.test(line));
  return lines.join('\n').trim().slice(-2000);
}
