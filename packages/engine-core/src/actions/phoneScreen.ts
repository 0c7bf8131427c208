// What a phone shows and what an action does to it, told as a browser tells it of a page: so every rule and every judge
// that reads pages reads phones as well.
import { messagesIn } from '../browser/capture/changeLog.ts';
import { formatDomEvents } from '../browser/capture/domEvents.ts';
import { writeOutline } from '../browser/capture/outline.ts';
import { findChanges } from '../browser/capture/pageChanges.ts';
import type { ClickTarget, EnvState, PageChange } from '../contracts/browserService.ts';
import type { ScreenElement, ScreenSize } from '../contracts/mobileService.ts';
import type { PassedMessage } from '../inPage/capture/messages.ts';
import { withoutNumbers } from '../reading/words.ts';
import type { Point } from './mobileCoordinates.ts';
import { isScroll, joined, scrollOf } from './phoneScrolling.ts';
import { isControl, isSame, isWithin, keyOf, nodesOf, sizeOf, type Thing, thingsOf } from './phoneThings.ts';
import { LONGEST_NAME, NamedThings } from './phoneTwins.ts';

/** How much of the screen something without a word has to cover before its words tell little. */
const DOMINANT_SHARE = 0.4;
/** And what takes taps, to be no card but the background. */
const GROUND_SHARE = 0.8;

/** What an agent wanted to tap is its own word, and would be taken for what it has tapped. */
export const MISSED = 'This tap went to a place where the app shows neither a control nor a text.';

/** Who aims by pictures alone may remember a control that stood there before. */
export const ON_KEYBOARD =
  'This tap went to the keyboard, which lies over the app there, and may have typed a letter. Go BACK to put it away, and see what the field holds.';

export interface Sight {
  /** Empty when the phone did not tell. */
  elements: readonly ScreenElement[];
  /** Base64. */
  picture: string;
  size: ScreenSize;
  /** Where a finger has gone since the last sight, if it did nothing else. */
  swiped?: unknown;
  /** Nothing was done since then. */
  isUntouched?: boolean;
  /** The agent goes on aiming at what it has seen before. */
  isUnseen?: boolean;
}

/** Where a finger goes, in the device's own pixels. */
export interface Aimed extends Point {
  clickTarget?: ClickTarget;
}

interface Glimpse {
  at: number;
  things: readonly Thing[];
}

type Shown = Pick<
  EnvState,
  'aiSnapshot' | 'snapshotKind' | 'unread' | 'canvasDominant' | 'goesOn' | 'domChanges' | 'changes'
> & {
  /** Whether anything is other than at the last sight. Unknown where only colours may be. */
  isOther?: boolean;
};

/** The screen of one phone, as one agent has got to see it. */
export class PhoneScreen {
  #things: readonly Thing[] = [];
  /** What the agent aims at, where others have looked since. */
  #aimedAt: readonly Thing[] | undefined;
  /** With what was scrolled out of view: a browser tells all of a page, too. */
  #page: readonly Thing[] = [];
  #isUntold = false;
  /** The agent has tried to scroll on, and nothing came. */
  #isAtEnd = false;
  #picture = '';
  #field: Thing | undefined;
  #size = 0;
  #shownAt = 0;
  /** Since the last sight. */
  #glimpses: Glimpse[] = [];
  /** What has come over a screen that stayed, such as "Undo" or a menu. It may go by itself. */
  #guests: readonly Thing[] = [];

  /** Before the screen has come to rest: a message may be gone by then. */
  glimpse(elements: readonly ScreenElement[]): void {
    this.#glimpses.push({ at: Date.now(), things: thingsOf(elements) });
  }

  show({ elements, picture, size, swiped, isUntouched = isScroll(swiped), isUnseen }: Sight): Shown {
    const isSamePicture = picture !== '' && picture === this.#picture;
    const before = this.#things;
    const things = thingsOf(elements);
    const domChanges = this.#tellPassed(things);
    const scroll = scrollOf(before, things, swiped);
    this.#picture = picture;
    this.#size = size.width * size.height;
    this.#things = things;
    const aimedAt = this.#aimedAt ?? before;
    // On another screen, the agent aims at what it expects there.
    this.#aimedAt = isUnseen && isSameScreen(aimedAt, things) ? aimedAt : undefined;
    this.#field = things.find(({ element, role }) => element.focused && role === 'textbox');
    this.#guests = guestsOf(before, things, this.#guests);
    // A busy phone may not tell what it shows, and nothing has gone for that.
    const isUnknown = before.length === 0 || elements.length === 0;
    this.#isUntold = before.length > 0 && elements.length === 0;
    const changes: PageChange[] = [
      ...messagesIn(domChanges),
      ...(isUnknown || scroll ? [] : findChanges(nodesOf(before), nodesOf(things), false)),
    ];
    // Who looks once more, or scrolls on at the end of a list, has still seen all of it.
    const isStill = isUntouched && !isUnknown && changes.length === 0;
    if (scroll) this.#page = joined(this.#page, things, scroll);
    else if (!isStill) this.#page = things;
    if (scroll) this.#isAtEnd &&= swiped !== 'up';
    else this.#isAtEnd = isStill && (this.#isAtEnd || swiped === 'up');
    const aiSnapshot = writeOutline(nodesOf(this.#page)).join('\n');
    return {
      ...(aiSnapshot ? { aiSnapshot, snapshotKind: 'full' } : { unread: 'blank' }),
      ...(isPainted(things, this.#size) && { canvasDominant: true }),
      ...(!this.#isAtEnd && elements.some(({ scrollable }) => scrollable) && { goesOn: true }),
      ...(domChanges && { domChanges }),
      ...(changes.length > 0 && { changes, isOther: true }),
      ...(changes.length === 0 && isSamePicture && { isOther: false }),
    };
  }

  /** Of the last sight. */
  get picture(): string {
    return this.#picture;
  }

  /** Another one each time that somebody looks. */
  get sight(): object {
    return this.#things;
  }

  /** At the last sight, while it did before. A screen that never tells anything is not worth another question. */
  get isUntold(): boolean {
    return this.#isUntold;
  }

  /** Without a word on it, as in a game, nothing can be compared. */
  get isTold(): boolean {
    return this.#things.some(({ name }) => name);
  }

  /** What it should have told. */
  learn(elements: readonly ScreenElement[]): void {
    this.#isUntold = false;
    this.#things = thingsOf(elements);
    this.#page = this.#things;
  }

  #tellPassed(things: readonly Thing[]): string | undefined {
    const [since, now] = [this.#shownAt, Date.now()];
    const messages = passedIn(this.#glimpses, [this.#things, things], now);
    this.#shownAt = now;
    this.#glimpses = [];
    return formatDomEvents({ messages, steps: [], scrolled: { x: 0, y: 0 }, since });
  }

  /** What is at a point, if only another look can tell whether it is still there. */
  guestAt(x: number, y: number): Thing | undefined {
    const things = this.#thingsAt(x, y);
    return this.#guests.find(guest => things.some(thing => isSame(guest, thing)));
  }

  /** The control at a point in the device's own pixels, or else the text there. Nothing where nothing is known. */
  touch(x: number, y: number): ClickTarget | undefined {
    const thing = this.#thingAt(x, y);
    if (!thing) return undefined;
    if (thing.role === 'textbox') this.#field = thing;
    const { role, element } = thing;
    const name = this.#named.nameOf(thing);
    const isKnown = name && this.#named.namesakesOf(thing, name).length < 2;
    const beside = isKnown ? '' : this.#named.wordsBeside(thing).join(', ').slice(0, LONGEST_NAME);
    const disabled = element.enabled === false;
    return { tag: '', role, text: name, accessibleName: name, ...(beside && { beside }), disabled };
  }

  /**
   * Where a tap has to go once the screen has changed since the last sight, and what it hits there. Where what was meant has gone,
   * only what stands in its place is told, unless the agent itself may have brought just that.
   */
  aimAnew(
    { x, y }: Point,
    elements: readonly ScreenElement[],
    isUntouched: boolean,
  ): Aimed | { instead: string } {
    const [seen, now] = [this.#with(this.#aimedAt ?? this.#things), this.#with(thingsOf(elements))];
    const [meant, hit] = [seen.#thingAt(x, y), now.#thingAt(x, y)];
    const touch = (point: Point): Aimed => {
      const clickTarget = now.touch(point.x, point.y);
      this.#field = now.#field ?? this.#field;
      return { ...point, clickTarget };
    };
    const there = meant ? seen.#named.find(meant, now.#named)[1] : [];
    if (hit && there.includes(hit)) return touch({ x, y });
    const moved = meant ? seen.#named.findMoved(meant, now.#named) : [];
    if (meant && moved.length === 1) {
      const { area } = moved[0]!;
      // At the edge of the screen it may be cut off.
      const [right, down] = [x - meant.area.x, y - meant.area.y];
      return touch({
        x: area.x + Math.min(right, area.width - 1),
        y: area.y + Math.min(down, area.height - 1),
      });
    }
    const isGone =
      meant && there.length === 0 && (now.hasMissed(x, y) || seen.#named.isTwin(meant, hit, now.#named));
    const isOther =
      isGone || moved.length > 1 || (hit !== undefined && now.#named.findMoved(hit, seen.#named).length > 0);
    const [wanted, found] = [meant && seen.#named.nameOf(meant), hit && now.#named.nameOf(hit)];
    const isLeft = meant?.role === hit?.role && withoutNumbers(wanted ?? '') === withoutNumbers(found ?? '');
    return isOther || (isUntouched && !isLeft) ? { instead: found ?? '' } : touch({ x, y });
  }

  #with(things: readonly Thing[]): PhoneScreen {
    const screen = new PhoneScreen();
    screen.#size = this.#size;
    screen.#things = things;
    return screen;
  }

  /** The agent aims at the last sight from now on. */
  catchUp(): void {
    this.#aimedAt = undefined;
  }

  get #named(): NamedThings {
    return new NamedThings(this.#things);
  }

  /** The topmost one first. */
  #thingsAt(x: number, y: number): Thing[] {
    const hit = this.#things.filter(
      ({ area, element }) => !element.covered && isWithin({ x, y, width: 0, height: 0 }, area),
    );
    // An Android app lists a thing behind what it lies on, such as a round button over the rows of a list. A page may do
    // otherwise, and an iPhone lists the bar at the top before the rows that have scrolled beneath it.
    return hit.every(({ element }) => element.app && !element.inPage)
      ? hit.toReversed()
      : hit.toSorted((one, other) => sizeOf(one.area) - sizeOf(other.area));
  }

  #thingAt(x: number, y: number): Thing | undefined {
    const hit = this.#thingsAt(x, y);
    // Many apps take taps on all of the screen, to put the keyboard away.
    const isMeant = (thing: Thing) => isControl(thing) && sizeOf(thing.area) < DOMINANT_SHARE * this.#size;
    return hit.find(isMeant) ?? hit.find(({ name }) => name);
  }

  /** Of a screen that tells nothing, or that is painted there, nobody knows. */
  hasMissed(x: number, y: number): boolean {
    const isGround = ({ area, element }: Thing) =>
      sizeOf(area) >= (element.clickable ? GROUND_SHARE : DOMINANT_SHARE) * this.#size &&
      this.#named.wordsWithin(area) !== '';
    return this.#things.length > 0 && this.#thingsAt(x, y).every(isGround);
  }

  /** Whether the keyboard lies over something of the app there. */
  isBeneathKeyboard(x: number, y: number): boolean {
    return this.#things.some(
      ({ area, element }) => element.covered && isWithin({ x, y, width: 0, height: 0 }, area),
    );
  }

  /** Into which typing goes. */
  get field(): Pick<Thing, 'name' | 'value' | 'area'> | undefined {
    return this.#field;
  }
}

// ---- Comparing

function guestsOf(
  before: readonly Thing[],
  after: readonly Thing[],
  guests: readonly Thing[],
): readonly Thing[] {
  if (!isSameScreen(before, after)) return [];
  const known = before.filter(thing => !guests.some(guest => isSame(guest, thing)));
  return after.filter(thing => thing.name && !known.some(other => isSame(other, thing)));
}

function isSameScreen(before: readonly Thing[], after: readonly Thing[]): boolean {
  const names = new Set(after.map(keyOf));
  return before.filter(thing => names.has(keyOf(thing))).length > before.length / 2;
}

/** Whether nothing of it is left on the screen. Of a screen that tells nothing, nobody knows. */
export function hasGone(thing: Thing, elements: readonly ScreenElement[]): boolean {
  const things = thingsOf(elements);
  return things.length > 0 && !things.some(other => isSame(other, thing));
}

/** What stood there neither before nor afterwards. Another app that came and went says nothing of this one. */
function passedIn(
  glimpses: readonly Glimpse[],
  [before, after]: [readonly Thing[], readonly Thing[]],
  now: number,
): PassedMessage[] {
  const known = new Set([...before, ...after].map(keyOf));
  const apps = new Set(after.map(({ element }) => element.app));
  const passed = new Map<string, PassedMessage>();
  for (const [index, { at, things }] of glimpses.entries()) {
    for (const thing of things) {
      const { name: text, role, element } = thing;
      if (!text || known.has(keyOf(thing)) || !apps.has(element.app)) continue;
      const { from } = passed.get(keyOf(thing)) ?? { from: at };
      const to = glimpses[index + 1]?.at ?? now;
      passed.set(keyOf(thing), { text, role, from, to, wasPictured: false });
    }
  }
  return [...passed.values()];
}

/** A game, a map or a film: something without a word, in whose place no words stand. */
function isPainted(things: readonly Thing[], screen: number): boolean {
  return things.some(
    ({ role, name, area }) =>
      role === 'text' &&
      !name &&
      sizeOf(area) >= DOMINANT_SHARE * screen &&
      !things.some(other => other.name && isWithin(other.area, area)),
  );
}
