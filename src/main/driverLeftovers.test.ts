import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { removeDeadProfiles } from './driverLeftovers.ts';

it.runIf(process.platform !== 'win32')('removes the profiles of dead browsers, and no others', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'leftovers-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const make = async (name: string, lock?: string) => {
    await mkdir(join(folder, name));
    await writeFile(join(folder, name, 'Local State'), '{}');
    if (lock) await symlink(lock, join(folder, name, 'SingletonLock'));
  };
  await make('playwright_chromiumdev_profile-ended');
  await make('playwright_chromiumdev_profile-killed', `${hostname()}-99999999`);
  await make('playwright_chromiumdev_profile-running', `${hostname()}-${process.pid}`);
  await make('playwright_chromiumdev_profile-elsewhere', 'other-machine-99999999');
  await mkdir(join(folder, 'playwright_chromiumdev_profile-starting'));
  await make('mine');

  await removeDeadProfiles(folder);
  const left = (await readdir(folder)).map(name => name.split('-').at(-1));
  expect(left.sort()).toEqual(['elsewhere', 'mine', 'running', 'starting']);
});
