// What a phone shows and what an action does to it, told as a browser tells it of a page: so every rule and every judge
// that reads pages reads phones as well. Neither import needs Node.
import { messagesIn } from '../browser/capture/changeLog.ts';
import { formatDomEvents } from '../browser/capture/domEvents.ts';
import { type OutlineNode, writeOutline } from '../browser/capture/outline.ts';
import { findChanges } from '../browser/capture/pageChanges.ts';
import type { ClickTarget, EnvState, PageChange } from '../contracts/browserService.ts';
import type { Rectangle, ScreenElement, ScreenSize } from '../contracts/mobileService.ts';
import type { PassedMessage } from '../inPage/capture/messages.ts';

/** By the end of the type's name, on Android and on iOS. The first one counts. */
const ROLES: readonly [type: RegExp, role: string][] = [
  [/RadioButton$/, 'radio'],
  [/CheckBox$|CheckedTextView$/, 'checkbox'],
  [/Switch(?:Compat|Material)?$|ToggleButton$/, 'switch'],
  [/Button$|^Icon$/, 'button'],
  [/EditText$|TextField$|TextArea$|SearchField$|AutoCompleteTextView$/, 'textbox'],
  [/Spinner$/, 'combobox'],
  [/SeekBar$|Slider$/, 'slider'],
  [/Image(?:View)?$/, 'img'],
];
/** They have a name and hold something besides. */
const FIELDS = ['textbox', 'combobox', 'slider'];
/** Its text is the title of the page in it, which no screen shows. */
const UNSEEN = /WebView$/;

const LONGEST_NAME = 80;
/** Such as title, author and price. */
const MOST_WORDS = 3;
/** How much of the screen something without a word has to cover before its words tell little. */
const DOMINANT_SHARE = 0.4;
/** And what takes taps, to be no card but the background. */
const GROUND_SHARE = 0.8;

/** What an agent wanted to tap is its own word, and would be taken for what it has tapped. */
export const MISSED = 'This tap went to a place where the app shows neither a control nor a text.';

/** Who aims by pictures alone may remember a control that stood there before. */
export const ON_KEYBOARD =
  'This tap went to the keyboard, which lies over the app there, and may have typed a letter. Go BACK to put it away, and see what the field holds.';

interface Thing {
  role: string;
  name: string;
  /** What a field holds. */
  value: string;
  area: Rectangle;
  element: ScreenElement;
}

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

  show({ elements, picture, size, swiped, isUntouched = isScroll(swiped) }: Sight): Shown {
    const isSamePicture = picture !== '' && picture === this.#picture;
    const before = this.#things;
    const things = thingsOf(elements);
    const domChanges = this.#tellPassed(things);
    const scroll = scrollOf(before, things, swiped);
    this.#picture = picture;
    this.#size = size.width * size.height;
    this.#things = things;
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

  /** At the last sight, while it did before. A screen that never tells anything is not worth another question. */
  get isUntold(): boolean {
    return this.#isUntold;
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
    const name = this.#nameOf(thing);
    const beside = this.#wordsBeside(thing);
    const disabled = element.enabled === false;
    return { tag: '', role, text: name, accessibleName: name, ...(beside && { beside }), disabled };
  }

  /** A row that can be tapped has its words in its parts. */
  #nameOf({ name, area }: Thing): string {
    return (name || this.#wordsIn(area)).slice(0, LONGEST_NAME);
  }

  /** Of a control without a name of its own: what stands in its row, or else between it and the one before. */
  #wordsBeside(thing: Thing): string {
    const name = this.#nameOf(thing);
    const twins = this.#things.filter(
      other => isControl(other) && other.role === thing.role && this.#nameOf(other) === name,
    );
    if (!twins.includes(thing) || (name && twins.length < 2)) return '';
    const texts = this.#things.filter(
      other =>
        other.name &&
        !isWithin(other.area, thing.area) &&
        (!isControl(other) || isWithin(thing.area, other.area)),
    );
    const { y, height } = thing.area;
    const row = texts.filter(({ area }) => area.y < y + height && y < area.y + area.height);
    const before = twins[twins.indexOf(thing) - 1];
    const [from, to] = [before ? this.#things.indexOf(before) : -1, this.#things.indexOf(thing)];
    const above = new Set(this.#things.slice(from + 1, to));
    const words = row.length > 0 ? row : texts.filter(other => above.has(other)).slice(-MOST_WORDS);
    return words
      .map(each => each.name)
      .join(', ')
      .slice(0, LONGEST_NAME);
  }

  /** The smallest one first. */
  #thingsAt(x: number, y: number): Thing[] {
    return this.#things
      .filter(({ area, element }) => !element.covered && isWithin({ x, y, width: 0, height: 0 }, area))
      .toSorted((one, other) => sizeOf(one.area) - sizeOf(other.area));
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
      this.#wordsIn(area) !== '';
    return this.#things.length > 0 && this.#thingsAt(x, y).every(isGround);
  }

  /** Whether the keyboard lies over something of the app there. */
  isBeneathKeyboard(x: number, y: number): boolean {
    return this.#things.some(
      ({ area, element }) => element.covered && isWithin({ x, y, width: 0, height: 0 }, area),
    );
  }

  /** Into which typing goes. */
  get field(): { name: string; value: string } | undefined {
    return this.#field;
  }

  #wordsIn(area: Rectangle): string {
    return this.#things
      .filter(thing => thing.name && isWithin(thing.area, area))
      .map(({ name }) => name)
      .join(' ');
  }
}

// ---- Reading

const thingsOf = (elements: readonly ScreenElement[]): Thing[] =>
  elements.flatMap(element => thingOf(element) ?? []);

function thingOf(element: ScreenElement): Thing | undefined {
  const { type = '', text, label, name, value } = element;
  const area = element.rect ?? element.coordinates;
  if (!area || UNSEEN.test(type)) return undefined;
  const role = ROLES.find(([ending]) => ending.test(type))?.[1] ?? (element.clickable ? 'button' : 'text');
  const called = tidy(label || name);
  return FIELDS.includes(role)
    ? { role, area, element, name: called, value: tidy(text || value) }
    : { role, area, element, name: tidy(text) || called || tidy(value), value: '' };
}

const tidy = (text: unknown): string =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();

/** iPhones tell the state of a switch as its value. */
const isOn = ({ role, element }: Thing): boolean =>
  element.checked === true || (role === 'switch' && element.value === '1');

const isControl = ({ role, element }: Thing): boolean =>
  !['text', 'img'].includes(role) || !!element.clickable;

function nodesOf(things: readonly Thing[]): OutlineNode[] {
  return things.flatMap((thing): OutlineNode[] => {
    const { role, name, value, element } = thing;
    if (!name && !FIELDS.includes(role) && element.checked === undefined) return [];
    if (role === 'text') return [name];
    return [
      {
        role,
        name,
        ...(value && { text: value }),
        ...(isOn(thing) && { checked: true }),
        ...(element.selected && { selected: true }),
        ...(element.enabled === false && { disabled: true }),
      },
    ];
  });
}

// ---- Comparing

const keyOf = ({ role, name }: Thing): string => `${role} ${name}`;

function guestsOf(
  before: readonly Thing[],
  after: readonly Thing[],
  guests: readonly Thing[],
): readonly Thing[] {
  const names = new Set(after.map(keyOf));
  if (before.filter(thing => names.has(keyOf(thing))).length <= before.length / 2) return [];
  const known = before.filter(thing => !guests.some(guest => isSame(guest, thing)));
  return after.filter(thing => thing.name && !known.some(other => isSame(other, thing)));
}

/** Its words may count down, and it may move. */
const isSame = (one: Thing, other: Thing): boolean =>
  one.role === other.role &&
  (one.name === other.name || (one.area.x === other.area.x && one.area.y === other.area.y));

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

interface Scroll {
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
function scrollOf(before: readonly Thing[], after: readonly Thing[], swiped: unknown): Scroll | undefined {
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
function joined(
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

const sizeOf = ({ width, height }: Rectangle): number => width * height;

const isWithin = (inner: Rectangle, outer: Rectangle): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.width <= outer.x + outer.width &&
  inner.y + inner.height <= outer.y + outer.height;
