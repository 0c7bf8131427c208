import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { hasDisplay, startShell } from './app.ts';
import { ShellError, WindowClosedError } from './shell.ts';

const ANSWER_ONCE = `
  import { readSync, writeSync } from 'node:fs';
  import { decode, encode } from ${JSON.stringify(import.meta.resolve('./cbor.ts'))};
  const message = Buffer.alloc(1000);
  const { id } = decode(message.subarray(0, readSync(3, message)));
  writeSync(4, encode({ id, result: {} }));
`;

// Windows has no scripts that start like a program.
it.skipIf(process.platform === 'win32').each([
  { chromium: 'ends at once', script: '', failure: ShellError, says: 'set ZORVANTA_CHROMIUM' },
  { chromium: 'is closed by the user', script: ANSWER_ONCE, failure: WindowClosedError, says: '' },
])('a Chromium that $chromium fails as a $failure.name', async ({ script, failure, says }) => {
  const folder = await mkdtemp(join(tmpdir(), 'shell-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const program = join(folder, 'chromium.mjs');
  await writeFile(program, `#!${process.execPath}\n${script}`, { mode: 0o700 });
  await writeFile(join(folder, 'index.html'), '');
  vi.stubEnv('ZORVANTA_CHROMIUM', program);

  const shell = startShell({ userData: folder, headless: true });
  const options = { page: folder, earlyScript: '', answer: async () => {}, openOutside: () => {} };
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
  expect(none.filter(environment => hasDisplay(environment, platform))).toEqual([]);
  expect(some.filter(environment => !hasDisplay(environment, platform))).toEqual([]);
});
