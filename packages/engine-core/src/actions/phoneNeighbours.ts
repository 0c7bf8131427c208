// Which texts belong to which of several controls that say the same, as the title in each row of a list.
import { gapBetween, isControl, isWithin, type Thing } from './phoneThings.ts';

/** Such as title, author and price. */
const MOST_WORDS = 3;

/** Texts by which people tell a control from others with its name. */
export interface Neighbours {
  /** The nearest one comes last. */
  near: readonly string[];
  row: readonly string[];
  /** Nobody looks any further. */
  isToldByRow: boolean;
}

type Groups = readonly (readonly Thing[])[];

/** In the order of the twins, which is that of the screen's listing. */
export function neighboursOf(twins: readonly Thing[], things: readonly Thing[]): Neighbours[] {
  const texts = things.filter(
    thing =>
      thing.name &&
      !twins.some(twin => isWithin(thing.area, twin.area)) &&
      (!isControl(thing) || twins.some(twin => isWithin(twin.area, thing.area))),
  );
  const level = twins.map(twin => texts.filter(text => isLevel(twin, text)));
  const inRows = new Set(level.flat());
  const near = nearestOf(
    twins,
    texts.filter(text => !inRows.has(text)),
    things,
  );
  // Where each has a title of its own, one row may hold several entries. The words beside "-" and "+" are those of both.
  const isApart = tellsApart(near);
  // A heading over all of them, such as that of a list of hours, is nobody's own.
  const hasAllNear = near.every(group => group.length > 0);
  const rows = isApart ? groupByPlace(twins, [...inRows], false) : level;
  const counts = countNames(rows);
  return rows.map((row, index) => ({
    near: near[index]!.map(({ name }) => name),
    row: row.map(({ name }) => name),
    isToldByRow: row.some(
      ({ name }) =>
        counts.get(name) === 1 && (!hasAllNear || /\p{L}/u.test(name)) && !(isApart && /\d/.test(name)),
    ),
  }));
}

/** In how many of them a text stands. */
function countNames(groups: Groups): Map<string, number> {
  const counts = new Map<string, number>();
  for (const group of groups)
    for (const name of new Set(group.map(each => each.name))) counts.set(name, (counts.get(name) ?? 0) + 1);
  return counts;
}

/** Numbers may change at any time. */
function tellsApart(groups: Groups): boolean {
  const counts = countNames(groups);
  return groups.every(group => group.some(({ name }) => !/\d/.test(name) && counts.get(name) === 1));
}

function nearestOf(twins: readonly Thing[], texts: readonly Thing[], things: readonly Thing[]): Groups {
  const listed = closerOf(
    twins,
    groupByListing(twins, texts, things, false),
    groupByListing(twins, texts, things, true),
  );
  // Some apps list all texts first and then all buttons, so that only places tell what belongs together.
  if (twins.length > 1 && tellsApart(listed)) return listed;
  return closerOf(twins, groupByPlace(twins, texts, false), groupByPlace(twins, texts, true));
}

/** What stands above each of them, or below where all have their words there. */
function closerOf(twins: readonly Thing[], above: Groups, below: Groups): Groups {
  const isBelow = twins.every((twin, index) => {
    const [upper, lower] = [above[index]!.at(-1), below[index]!.at(-1)];
    return lower && (!upper || byCloseness(twin)(upper, lower) < 0);
  });
  return (isBelow ? below : above).map(group => group.slice(-MOST_WORDS));
}

/** Each text with the control that follows it, or that comes before it. */
function groupByListing(
  twins: readonly Thing[],
  texts: readonly Thing[],
  things: readonly Thing[],
  isBelow: boolean,
): Groups {
  const groups = new Map<Thing | undefined, Thing[]>(twins.map(twin => [twin, []]));
  const known = new Set(texts);
  let owner: Thing | undefined;
  for (const thing of isBelow ? things : things.toReversed()) {
    if (groups.has(thing)) owner = thing;
    else if (known.has(thing)) groups.get(owner)?.unshift(thing);
  }
  return twins.map(twin => groups.get(twin)!);
}

function groupByPlace(twins: readonly Thing[], texts: readonly Thing[], isBelow: boolean): Groups {
  const groups = new Map<Thing, Thing[]>(twins.map(twin => [twin, []]));
  for (const text of texts) {
    const level = twins.filter(twin => isLevel(twin, text));
    const reached = level.length > 0 ? level : twins.filter(({ area }) => area.y < text.area.y === isBelow);
    const distances = reached.map(twin => distanceBetween(twin, text));
    const least = Math.min(...distances);
    for (const [index, twin] of reached.entries())
      if (distances[index] === least) groups.get(twin)!.push(text);
  }
  return twins.map(twin => groups.get(twin)!.toSorted(byCloseness(twin)));
}

/** The closest one comes last. Beside each other, the texts of neighbours stand as high as a control's own. */
const byCloseness =
  (twin: Thing) =>
  (one: Thing, other: Thing): number => {
    const [gap = 0, otherGap = 0] = [one, other].map(text => Math.max(0, gapBetween(twin, text)));
    return otherGap - gap || distanceBetween(twin, other) - distanceBetween(twin, one);
  };

/** From middle to middle, since in a grid the edges of neighbours touch. */
const distanceBetween = ({ area: one }: Thing, { area: other }: Thing): number =>
  Math.hypot(
    one.x + one.width / 2 - other.x - other.width / 2,
    one.y + one.height / 2 - other.y - other.height / 2,
  );

const isLevel = (one: Thing, other: Thing): boolean => gapBetween(one, other) < 0;
