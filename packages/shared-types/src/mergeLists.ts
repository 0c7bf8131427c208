import { matchInOrder } from './matchInOrder.ts';

export interface ListVersions<T> {
  /** What both have begun with. */
  base: readonly T[];
  mine: readonly T[];
  theirs: readonly T[];
}

/**
 * One list with what two people have changed in it without knowing of each other. Undefined where both have changed the
 * same place: only they can tell what is meant, and with `isMineMeant` they have. Of an item that reads the same everywhere,
 * `choose` takes one version.
 */
export function mergeLists<T>(
  versions: ListVersions<T>,
  keyOf: (item: T) => string,
  choose: (base: T, mine: T, theirs: T) => T = (_base, own) => own,
  isMineMeant = false,
): T[] | undefined {
  const { base, mine, theirs } = withoutMoves(versions, keyOf, choose);
  const keys = base.map(keyOf);
  const inMine = matchInOrder(keys, mine.map(keyOf));
  const inTheirs = matchInOrder(keys, theirs.map(keyOf));
  const merged: T[] = [];
  let [b, m, t] = [0, 0, 0];
  for (let place = 0; place <= base.length; place++) {
    const isEnd = place === base.length;
    const nextMine = isEnd ? mine.length : inMine.get(place);
    const nextTheirs = isEnd ? theirs.length : inTheirs.get(place);
    // Pieces end where an item has stayed in both.
    if (nextMine === undefined || nextTheirs === undefined) continue;
    const own = mine.slice(m, nextMine);
    const piece =
      mergePiece({ base: base.slice(b, place), mine: own, theirs: theirs.slice(t, nextTheirs) }, keyOf) ??
      (isMineMeant ? own : undefined);
    if (!piece) return undefined;
    merged.push(...piece);
    if (!isEnd) merged.push(choose(base[place]!, mine[nextMine]!, theirs[nextTheirs]!));
    [b, m, t] = [place + 1, nextMine + 1, nextTheirs + 1];
  }
  return merged;
}

/**
 * Lists in which everything has kept its order. What somebody has put elsewhere is taken out of all three, and is new where they have
 * put it: once, as the other has left it, and not at all where the other has taken it out.
 */
function withoutMoves<T>(
  { base, mine, theirs }: ListVersions<T>,
  keyOf: (item: T) => string,
  choose: (base: T, mine: T, theirs: T) => T,
): ListVersions<T> {
  const keys = base.map(keyOf);
  const own = followItems(keys, mine.map(keyOf));
  const others = followItems(keys, theirs.map(keyOf));
  // Each place holds one item, or none any more.
  const placesOf = (items: readonly T[]): T[][] => items.map(item => [item]);
  const [left, inMine, inTheirs] = [placesOf(base), placesOf(mine), placesOf(theirs)];
  for (const place of new Set([...own.moved, ...others.moved])) {
    const [at, there] = [own.places.get(place), others.places.get(place)];
    // One of them has rewritten what stood around it, and it may be among that.
    if (at === undefined || there === undefined) continue;
    left[place] = [];
    if (at !== null) inMine[at] = [];
    if (there !== null) inTheirs[there] = [];
    if (at === null || there === null) continue;
    const versions = [mine[at]!, theirs[there]!] as const;
    const item = versions.find(each => keyOf(each) !== keys[place]) ?? choose(base[place]!, ...versions);
    // Of two new places, theirs.
    if (others.moved.has(place)) inTheirs[there] = [item];
    else inMine[at] = [item];
  }
  const all = (items: T[]) => items;
  return { base: left.flatMap(all), mine: inMine.flatMap(all), theirs: inTheirs.flatMap(all) };
}

interface FollowedItems {
  /** Where each item of the old list stands now, whatever it says there: null when it is gone. Without those of which nobody can tell. */
  places: ReadonlyMap<number, number | null>;
  /** Those that stand elsewhere. */
  moved: ReadonlySet<number>;
}

function followItems(before: readonly string[], now: readonly string[]): FollowedItems {
  const stayed = matchInOrder(before, now);
  const places = new Map<number, number | null>(stayed);
  const moved = new Set<number>();
  const added = new Set(now.keys());
  for (const place of stayed.values()) added.delete(place);
  for (const [place, key] of before.entries()) {
    const to = stayed.has(place) ? undefined : [...added].find(each => now[each] === key);
    if (to === undefined) continue;
    places.set(place, to);
    moved.add(place);
    added.delete(to);
  }
  let [b, n] = [0, 0];
  for (const place of [...stayed.keys(), before.length]) {
    const end = stayed.get(place) ?? now.length;
    const gone = [...before.keys()].slice(b, place).filter(each => !moved.has(each));
    const news = [...added].filter(each => n <= each && each < end);
    // As many as there were: each was reworded.
    if (news.length === 0 || news.length === gone.length) {
      gone.forEach((each, index) => void places.set(each, news[index] ?? null));
    }
    [b, n] = [place + 1, end + 1];
  }
  return { places, moved };
}

/** Who has gone on from what the other had sent has it as well, and it was added once. */
function withoutRepeats<T>(
  merged: readonly T[],
  versions: readonly (readonly string[])[],
  keyOf: (item: T) => string,
): T[] {
  const told = new Map<string, number>();
  return merged.filter(item => {
    const key = keyOf(item);
    const count = (told.get(key) ?? 0) + 1;
    told.set(key, count);
    return versions.some(keys => keys.filter(each => each === key).length >= count);
  });
}

function mergePiece<T>(
  { base, mine, theirs }: ListVersions<T>,
  keyOf: (item: T) => string,
): readonly T[] | undefined {
  const [before, own, others] = [base, mine, theirs].map(items => items.map(keyOf)) as [
    string[],
    string[],
    string[],
  ];
  if (isSame(own, before) || isSame(own, others) || hasChange(others, own, before)) return theirs;
  if (isSame(others, before) || hasChange(own, others, before)) return mine;
  const place = placeWithin(others, before);
  const ownPlace = placeWithin(own, before);
  if (place === undefined && ownPlace === undefined) return mergeNeighbours({ base, mine, theirs }, keyOf);
  const [around, at, within] = place === undefined ? [mine, ownPlace!, theirs] : [theirs, place, mine];
  const merged = [...around.slice(0, at), ...within, ...around.slice(at + base.length)];
  return withoutRepeats(merged, [own, others], keyOf);
}

/** Each has changed other items than the other, though no item between them has stayed in both. */
function mergeNeighbours<T>(
  { base, mine, theirs }: ListVersions<T>,
  keyOf: (item: T) => string,
): readonly T[] | undefined {
  const keys = base.map(keyOf);
  const sides = [theirs, mine].map(items => ({ items, kept: matchInOrder(keys, items.map(keyOf)), told: 0 }));
  const merged: T[] = [];
  for (const place of keys.keys()) {
    const keeper = sides.find(({ kept }) => kept.has(place));
    if (!keeper) return undefined;
    const next = keeper.kept.get(place)!;
    // What stands in front of it there. The item itself is gone, or reworded, on the other side.
    merged.push(...keeper.items.slice(keeper.told, next));
    keeper.told = next + 1;
  }
  return [...merged, ...sides.flatMap(({ items, told }) => items.slice(told))];
}

const isSame = (some: readonly string[], others: readonly string[]): boolean =>
  some.length === others.length && some.every((key, place) => key === others[place]);

/** Whether a list has all that another has made of `base`: a change may have arrived although nobody heard of it. */
const hasChange = (list: readonly string[], changed: readonly string[], base: readonly string[]): boolean =>
  changed.length > 0 &&
  matchInOrder(changed, list).size === changed.length &&
  !base.some(key => list.includes(key) && !changed.includes(key));

/** Where `base` stands in a list to which somebody has only added. */
function placeWithin(list: readonly string[], base: readonly string[]): number | undefined {
  // Behind what was added when there was nothing.
  if (base.length === 0) return list.length;
  const place = list.findIndex((_, start) => isSame(list.slice(start, start + base.length), base));
  return place < 0 ? undefined : place;
}
