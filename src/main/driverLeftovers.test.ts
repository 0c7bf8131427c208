/*
 * Fills a temporary folder with browser profiles in different states, runs removeDeadProfiles over
 * it and checks which names are left. The first test rests on the SingletonLock link, which names
 * a machine and a process, so it skips Windows. The second passes 'win32' instead and can run on
 * other systems too, since that check only tries to delete a file.
 */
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
  // No process has so high an id, so the signal fails with ESRCH and the profile counts as dead.
  await make('playwright_chromiumdev_profile-killed', `${hostname()}-99999999`);
  await make('playwright_chromiumdev_profile-running', `${hostname()}-${process.pid}`);
  await make('playwright_chromiumdev_profile-elsewhere', 'other-machine-99999999');
  // Without "Local State" a browser may still be starting here, so the profile has to stay.
  await mkdir(join(folder, 'playwright_chromiumdev_profile-starting'));
  await make('mine');
  // The ending alone condemns it: a removal that was cut short goes on without another look
  // inside.
  await mkdir(join(folder, 'playwright_chromiumdev_profile-half.dead'));

  await removeDeadProfiles(folder);
  const left = (await readdir(folder)).map(name => name.split('-').at(-1));
  expect(left.sort()).toEqual(['elsewhere', 'mine', 'running', 'starting']);
});

it('on Windows, a browser runs as long as its lock cannot be deleted', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'leftovers-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const make = async (name: string, ...files: string[]) => {
    const profile = join(folder, `playwright_chromiumdev_profile-${name}`);
    for (const file of files) await mkdir(join(profile, file), { recursive: true });
    return profile;
  };
  await make('ended', 'Local State');
  // A lock file that outlived its browser can be deleted, which proves that nobody holds it.
  await writeFile(join(await make('lost-power', 'Local State'), 'lockfile'), '');
  // What is no file cannot be deleted as one.
  const running = await make('running', 'Local State', 'lockfile');
  await make('starting', 'Default');

  await removeDeadProfiles(folder, 'win32');
  const left = (await readdir(folder)).map(name => name.split('-').at(-1));
  expect(left.sort()).toEqual(['running', 'starting']);
  // The failed attempt must leave the profile whole and under its own name.
  expect((await readdir(running)).sort()).toEqual(['Local State', 'lockfile']);
});
