import { readdir, readlink, rm } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';

/** How the browser driver names the profiles that it makes for one browser each. */
const PROFILE = 'playwright_chromiumdev_profile-';

/** The driver deletes such a profile when its browser ends, but not when the host was killed. */
export async function removeDeadProfiles(folder = tmpdir()): Promise<void> {
  // There, Chromium's lock is another one, and its files cannot be deleted while it runs.
  if (process.platform === 'win32') return;
  const profiles = (await readdir(folder)).filter(name => name.startsWith(PROFILE));
  const removals = profiles.map(async name => {
    const profile = join(folder, name);
    if (await isDead(profile)) await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  await Promise.all(removals);
}

/** A running Chromium holds a lock that names the machine and the process. */
async function isDead(profile: string): Promise<boolean> {
  const files = await readdir(profile).catch((): string[] => []);
  // Only now has a Chromium been here: it takes the lock first.
  if (!files.includes('Local State')) return false;
  if (!files.includes('SingletonLock')) return true;
  // The driver may be deleting this very profile.
  const lock = await readlink(join(profile, 'SingletonLock')).catch(() => '');
  const [, machine, id] = /^(.+)-(\d+)$/.exec(lock) ?? [];
  if (machine !== hostname()) return false;
  try {
    process.kill(Number(id), 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH';
  }
}
