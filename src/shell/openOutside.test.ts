/*
 * Runs openOutside for three platform names with a PATH that leads only to small scripts. Each
 * script writes its last parameter to a file beside itself, so the files tell which program ran
 * and what it was given.
 */
import { chmod, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openOutside } from './openOutside.ts';

it.skipIf(process.platform === 'win32').each([
  ['darwin', 'open'],
  ['win32', 'rundll32'],
  ['linux', 'xdg-open'],
])('%s: %s gets the whole address and no other program runs', async (platform, opener) => {
  const folder = await mkdtemp(join(tmpdir(), 'programs-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const programs = ['open', 'rundll32', 'xdg-open', 'cmd', 'cmd.exe', 'sh', 'calc'];
  for (const program of programs) {
    const path = join(folder, program);
    await writeFile(path, `#!/bin/sh\nfor last; do :; done\nprintf %s "$last" > "$0.received"\n`);
    await chmod(path, 0o700);
  }
  vi.stubEnv('PATH', folder);
  await openOutside('https://shop.test/a?b=1&calc" calc $(calc)', platform);

  const received = join(folder, `${opener}.received`);
  // The script may not have written yet, so a missing file counts as empty text and is read again.
  // The quote and the spaces arrive as %22 and %20.
  await expect
    .poll(() => readFile(received, 'utf8').catch(() => ''))
    .toBe('https://shop.test/a?b=1&calc%22%20calc%20$(calc)');
  expect((await readdir(folder)).filter(name => name.endsWith('.received'))).toEqual([`${opener}.received`]);
});
