import { readdir, readlink, rename, rm } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';

/** How the browser driver names the profiles that it makes for one browser each. */
const PROFILE = 'playwright_chromiumdev_profile-';

/** Ends the name of one that is being deleted: half of it would look like the profile of a browser that starts. */
const DEAD = '.dead';

/**
 * The driver deletes such a profile when its browser ends, but not when the host was killed. What cannot go now is left
 * to the next start.
 */
export async function removeDeadProfiles(
  folder = tmpdir(),
  platform: string = process.platform,
): Promise<void> {
  const profiles = (await readdir(folder)).filter(name => name.startsWith(PROFILE));
  const removals = profiles.map(async name => {
    const profile = join(folder, name);
    const dead = name.endsWith(DEAD) ? profile : profile + DEAD;
    if (dead !== profile) {
      if (!(await isDead(profile, platform))) return;
      await rename(profile, dead);
    }
    await rm(dead, { recursive: true, force: true, maxRetries: 5 });
  });
  await Promise.allSettled(removals);
}

async function isDead(profile: string, platform: string): Promise<boolean> {
  const files = await readdir(profile).catch((): string[] => []);
  // Only now has a Chromium been here: it takes the lock first.
  if (!files.includes('Local State')) return false;
  return platform === 'win32' ? isUnlocked(profile) : hasLostProcess(profile, files);
}

/** On Windows a running Chromium holds a file that nobody else can delete, and that goes with it. */
function isUnlocked(profile: string): Promise<boolean> {
  return rm(join(profile, 'lockfile'), { force: true }).then(
    () => true,
    () => false,
  );
}

/** Elsewhere its lock names the machine and the process. */
async function hasLostProcess(profile: string, files: string[]): Promise<boolean> {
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
