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
  { base, mine, theirs }: ListVersions<T>,
  keyOf: (item: T) => string,
  choose: (base: T, mine: T, theirs: T) => T = (_base, own) => own,
  isMineMeant = false,
): T[] | undefined {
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
