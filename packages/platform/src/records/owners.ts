// Several people may use this machine, each with a sign-in of their own. What lies here and nowhere else is kept apart for
// each of them, so that nobody sees or deletes what is somebody else's, and all find theirs when they come back.
import { type DatabaseShape, requestToPromise } from './connection.ts';
import { runInStores } from './database.ts';

interface Owner {
  /** The user's id at the web service. */
  id: string;
  place: string;
}

const OwnersDatabase = {
  name: 'zorvanta-owners',
  version: 1,
  stores: { owners: { keyPath: 'id', indexes: [] } },
} satisfies DatabaseShape;

/** Without a name, it is that of people who need not sign in, and of the first who does. */
let openPlace = '';

export const nameIn = (place: string, name: string): string => (place ? `${name}-${place}` : name);

/** What a database is called for whoever uses this machine now. */
export const ownName = (name: string): string => nameIn(openPlace, name);

/**
 * To be called before anything is read. Gives the place, for whoever else keeps things apart. `before` has worked here until
 * now: of older versions nothing else tells whose the records are.
 */
export async function openPlaceOf(userId: string | null, before: string | null): Promise<string> {
  openPlace = await inOwners('readwrite', async store => {
    const owners: Owner[] = await requestToPromise(store.getAll());
    if (owners.length === 0 && before) {
      owners.push({ id: before, place: '' });
      await requestToPromise(store.put(owners[0]));
    }
    const known = owners.find(({ id }) => id === userId);
    if (known) return known.place;
    const place = freePlace(owners.map(owner => owner.place));
    if (userId) await requestToPromise(store.put({ id: userId, place } satisfies Owner));
    return place;
  });
  return openPlace;
}

/** For the end of a sign-in, when everything in the place is deleted. */
export async function leavePlace(userId: string): Promise<void> {
  await inOwners('readwrite', store => requestToPromise(store.delete(userId)));
}

/** Where others keep what is theirs. */
export async function otherPlaces(): Promise<string[]> {
  const owners: Owner[] = await inOwners('readonly', store => requestToPromise(store.getAll()));
  return owners.map(({ place }) => place).filter(place => place !== openPlace);
}

function freePlace(taken: readonly string[]): string {
  let number = 1;
  const name = () => (number === 1 ? '' : String(number));
  while (taken.includes(name())) number++;
  return name();
}

const inOwners = <T>(mode: 'readonly' | 'readwrite', work: (store: IDBObjectStore) => Promise<T>) =>
  runInStores(OwnersDatabase, ['owners'], mode, transaction => work(transaction.objectStore('owners')));
