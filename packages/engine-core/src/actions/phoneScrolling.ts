// One page is more than the screen shows: what has been scrolled away still belongs to it.
import type { Rectangle } from '../contracts/mobileService.ts';
import { keyOf, type Thing } from './phoneThings.ts';

export interface Scroll {
  /** How far the content went; less than 0 is up. */
  way: number;
  /** Between bars that stay. */
  top: number;
  bottom: number;
  /** What has come along stands from here to there by now. */
  first: number;
  last: number;
}

/** Other ways turn pages, or move a thing. */
export const isScroll = (swiped: unknown): boolean => swiped === 'up' || swiped === 'down';

/** A finger that goes up takes the screen's content along. Whatever else it does, such as refreshing a list, does not. */
export function scrollOf(
  before: readonly Thing[],
  after: readonly Thing[],
  swiped: unknown,
): Scroll | undefined {
  const direction = { up: -1, down: 1 }[String(swiped)] ?? 0;
  const now = singlesIn(after);
  const known = [...singlesIn(before)].flatMap(([key, { area }]) => {
    const place = now.get(key)?.area;
    if (!place) return [];
    // Of what is cut off at an edge, only the other end tells how far it went.
    const isTopCut = place.height !== area.height && place.height < area.height === direction < 0;
    return { ...area, way: place.y - area.y + (isTopCut ? place.height - area.height : 0) };
  });
  const ways = Map.groupBy(
    known.filter(({ way }) => way * direction > 0),
    ({ way }) => way,
  );
  const [moved] = [...ways.values()].toSorted((one, other) => other.length - one.length);
  if (!moved) return undefined;
  const { way } = moved[0]!;
  const places = moved.map(({ y }) => y);
  const [first, last] = [Math.min(...places), Math.max(...places)];
  const still = known.filter(each => each.way === 0);
  return {
    way,
    top: Math.max(...still.filter(({ y }) => y < first).map(({ y, height }) => y + height)),
    bottom: Math.min(...still.filter(({ y }) => y > last).map(({ y }) => y)),
    first: first + way,
    last: last + way,
  };
}

/** What stands there only once is known again. */
const singlesIn = (things: readonly Thing[]): Map<string, Thing> =>
  new Map(
    [...Map.groupBy(things, keyOf)].flatMap(([key, [thing, ...more]]) =>
      thing!.name && more.length === 0 ? [[key, thing!]] : [],
    ),
  );

/** By its place: rows say the same, and each keeps its own words. */
export function joined(
  page: readonly Thing[],
  screen: readonly Thing[],
  { way, top, bottom, first, last }: Scroll,
): Thing[] {
  const others = page.flatMap(thing => {
    const { area } = thing;
    const moved = { ...area, y: area.y + way };
    const isAt = (place: Rectangle) =>
      screen.some(other => keyOf(other) === keyOf(thing) && isLevel(other.area, place));
    const isFixed = (area.y < top || area.y >= bottom) && isAt(area);
    // Amid what has come along, the screen alone knows what is there by now.
    const isGone = moved.y >= first && moved.y <= last;
    return isFixed || isGone || isAt(moved) ? [] : { ...thing, area: moved };
  });
  const isAbove = ({ area }: Thing) => area.y < first;
  return [...others.filter(isAbove), ...screen, ...others.filter(thing => !isAbove(thing))];
}

function isLevel(one: Rectangle, other: Rectangle): boolean {
  const shared = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return shared >= Math.min(one.height, other.height) / 2;
}
