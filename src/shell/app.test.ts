/*
 * Checks how the shell reports a Chromium that fails to start or goes away, and when a display
 * counts as present. For each failure a small Node script plays Chromium: it is written to a
 * temporary folder, named in `ZORVANTA_CHROMIUM` and started through `startShell`. The error with
 * which `openWindow` rejects must then have the expected class and text. The last test needs no
 * process: it hands environments and platform names straight to `hasDisplay`.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { hasDisplay, startShell } from './app.ts';
import { ShellError, WindowClosedError } from './shell.ts';

/**
 * Reads one message from descriptor 3, answers it on descriptor 4 under the same id, and then
 * ends. The import needs a resolved address because the script runs from a temporary folder, where
 * `./cbor.ts` would lead nowhere.
 */
const ANSWER_ONCE = `
  import { readSync, writeSync } from 'node:fs';
  import { decode, encode } from ${JSON.stringify(import.meta.resolve('./cbor.ts'))};
  const message = Buffer.alloc(1000);
  const { id } = decode(message.subarray(0, readSync(3, message)));
  writeSync(4, encode({ id, result: {} }));
`;

const say = (words: string) => `process.stderr.write(${JSON.stringify(words)});`;

/**
 * A pending interval keeps Node alive, so the script neither answers nor exits.
 */
const STAY = 'setInterval(() => {}, 1e6);';

/** As on Ubuntu: the reason comes first, and then a page of addresses. */
const CRASH_WITHOUT_SANDBOX = `
  ${say(`[1:1:0101/1.1:FATAL:zygote_host_impl_linux.cc(128)] No usable sandbox!\n${'#0 0x5a2f2b8d3b9a (/opt/chrome+0x1)\n'.repeat(100)}`)}
  process.kill(process.pid, 'SIGTRAP');
  ${STAY}
`;

/** Its lock names machine and process. */
const FIND_ANOTHER = `
  import { symlinkSync } from 'node:fs';
  const [profile] = process.argv.join('\\n').match(/(?<=--user-data-dir=).*/);
  symlinkSync('${hostname()}-${process.pid}', profile + '/SingletonLock');
  process.exit(21);
`;

// Windows has no scripts that start like a program.
it.skipIf(process.platform === 'win32').each([
  { chromium: 'ends at once', script: '', failure: ShellError, says: 'set ZORVANTA_CHROMIUM' },
  { chromium: 'is closed by the user', script: ANSWER_ONCE, failure: WindowClosedError, says: '' },
  { chromium: 'has no sandbox', script: CRASH_WITHOUT_SANDBOX, failure: ShellError, says: 'Google Chrome' },
  {
    chromium: 'cannot write to its folder',
    script: `${say('Failed to create SingletonLock: Permission denied')} process.exit(21)`,
    failure: ShellError,
    says: 'Permission denied',
  },
  { chromium: 'finds another one', script: FIND_ANOTHER, failure: ShellError, says: 'is running already' },
  {
    chromium: 'is kept silent by a policy',
    script: `${say('DevTools remote debugging is disallowed by the system admin.')} ${STAY}`,
    failure: ShellError,
    says: 'RemoteDebuggingAllowed',
  },
  { chromium: 'says nothing', script: STAY, after: 30_000, failure: ShellError, says: 'does not answer' },
])('a Chromium that $chromium fails as a $failure.name', async ({ script, after = 0, failure, says }) => {
  const folder = await mkdtemp(join(tmpdir(), 'shell-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const program = join(folder, 'chromium.mjs');
  // Not by its path, which may hold a space.
  await writeFile(program, `#!/usr/bin/env node\n${script}`, { mode: 0o700 });
  await writeFile(join(folder, 'index.html'), '');
  vi.stubEnv('ZORVANTA_CHROMIUM', program);

  // Faked before `startShell`, so that timeouts it sets obey `advanceTimersByTime`, which fires
  // only those already set. With `after` at 0 no longer limit runs out; the silent Chromium gets
  // its 30 seconds at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const shell = startShell({ userData: folder, headless: true });
  vi.advanceTimersByTime(after);
  const options = { page: folder, earlyScript: '', answer: async () => {}, openOutside: () => {} };
  // Had the window opened, `reason` would be no error and the class check would fail.
  const reason = await shell.openWindow(options).catch(error => error);
  expect(reason).toBeInstanceOf(failure);
  expect(reason.message).toContain(says);
});

it.each([
  {
    platform: 'linux',
    none: [{}, { DISPLAY: '', WAYLAND_DISPLAY: '' }],
    some: [{ DISPLAY: '', WAYLAND_DISPLAY: 'w' }],
  },
  { platform: 'darwin', none: [{ DISPLAY: '' }], some: [{}] },
  { platform: 'win32', none: [{ DISPLAY: '' }], some: [{}] },
])('an empty DISPLAY opens no window on $platform', ({ platform, none, some }) => {
  // Filtering for the wrong answers makes a failure show the environments concerned. On Linux
  // `WAYLAND_DISPLAY: 'w'` suffices beside an empty `DISPLAY`.
  expect(none.filter(environment => hasDisplay(environment, platform))).toEqual([]);
  expect(some.filter(environment => !hasDisplay(environment, platform))).toEqual([]);
});
