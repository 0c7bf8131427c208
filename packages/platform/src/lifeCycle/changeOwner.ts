// Several people may use this machine one after the other, and sign in as themselves. Each finds what is theirs.
import type { AuthUser } from '@zorvanta/shared/records';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { deleteCloudCache, openPlaceOf } from '../records/index.ts';
import { RUNS_UNDER_WAY } from '../runs/whatRuns.ts';
import { recordsOwnerAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { readDurableRecords, type StoredRecord, storeDurableRecords } from '../state/durableRecords.ts';

/** Where nobody can tell what is whose, nothing that is there may be shown. */
const UNKNOWN = 'unknown';

/** Without a user, everything is kept ready for the last one: their sign-in may have ended by itself. */
export async function openRecordsOf(user: AuthUser | null): Promise<void> {
  const before = appStore.get(recordsOwnerAtom);
  const isAnother = user !== null && user.id !== before;
  const lostRuns = isAnother && before ? await findLostRuns(before).catch(() => []) : [];
  const place = await openPlaceOf(user?.id ?? before, before).catch(() => UNKNOWN);
  await getDesktopApi()?.secrets.openFor(place);
  if (!isAnother) return;
  await changeOwner(before, user.id);
  await storeDurableRecords(lostRuns).catch(() => {});
}

/** Those that ended with the last window hold their projects for the whole team. Whoever comes next ends their records. */
async function findLostRuns(owner: string): Promise<StoredRecord[]> {
  await openPlaceOf(owner, owner);
  return (await readDurableRecords()).filter(({ kind }) => kind === RUNS_UNDER_WAY);
}

/** Changes that were never sent stay in the outbox, where they wait for whoever has made them. */
async function changeOwner(before: string | null, owner: string): Promise<void> {
  await deleteCloudCache();
  const changed = keysOf('cache:').filter(key => key !== SIGN_IN_SHOWN);
  for (const key of changed) localStorage.removeItem(key);
  if (before) changed.push(...putAside(before));
  changed.push(...bringBack(owner));
  // The state that was read from there already follows, as if another window had changed it.
  for (const key of changed) {
    dispatchEvent(new StorageEvent('storage', { key, newValue: localStorage.getItem(key) }));
  }
  appStore.set(recordsOwnerAtom, owner);
}

const SIGN_IN_SHOWN = 'cache:auth';
const SIGN_IN = 'zorvanta:auth-tokens';

const keysOf = (prefix: string) => Object.keys(localStorage).filter(key => key.startsWith(prefix));
const placeOf = (owner: string) => `of:${owner}/`;

/** What the user has set, in a browser also their model keys. Gives the names of what changed. */
function putAside(owner: string): string[] {
  const own = keysOf('zorvanta:').filter(key => key !== SIGN_IN);
  for (const key of own) rename(key, placeOf(owner) + key);
  return own;
}

function bringBack(owner: string): string[] {
  const place = placeOf(owner);
  return keysOf(place).map(key => {
    const own = key.slice(place.length);
    rename(key, own);
    return own;
  });
}

function rename(key: string, name: string): void {
  const value = localStorage.getItem(key) ?? '';
  // First, or a storage that is nearly full would have no room for it.
  localStorage.removeItem(key);
  localStorage.setItem(name, value);
}
