// What a phone shows and what an action does to it, told as a browser tells it of a page: so every rule and every judge
// that reads pages reads phones as well. Neither import needs Node.
import { type OutlineNode, writeOutline } from '../browser/capture/outline.ts';
import { findChanges } from '../browser/capture/pageChanges.ts';
import type { ClickTarget, EnvState, PageChange } from '../contracts/browserService.ts';
import type { Rectangle, ScreenElement, ScreenSize } from '../contracts/mobileService.ts';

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
/** How much of the screen something without a word has to cover before its words tell little. */
const DOMINANT_SHARE = 0.4;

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
}

type Shown = Pick<EnvState, 'aiSnapshot' | 'snapshotKind' | 'unread' | 'canvasDominant' | 'changes'> & {
  /** Whether anything is other than at the last sight. Unknown where only colours may be. */
  isOther?: boolean;
};

/** The screen of one phone, as one agent has got to see it. */
export class PhoneScreen {
  #things: readonly Thing[] = [];
  /** With what was scrolled out of view: a browser tells all of a page, too. */
  #page: readonly Thing[] = [];
  #picture = '';
  #field: Thing | undefined;
  #size = 0;
  /** By app, what was tapped in it last. */
  readonly #tapped = new Map<string | undefined, Thing>();

  show({ elements, picture, size, swiped }: Sight): Shown {
    const isSamePicture = picture !== '' && picture === this.#picture;
    const before = this.#things;
    const things = elements.flatMap(element => thingOf(element) ?? []);
    const isScrolled = hasScrolled(before, things, swiped);
    this.#picture = picture;
    this.#size = size.width * size.height;
    this.#things = things;
    this.#page = isScrolled ? joined(this.#page, things, swiped) : things;
    this.#field = things.find(({ element, role }) => element.focused && role === 'textbox');
    const changes: PageChange[] =
      before.length === 0 || isScrolled ? [] : findChanges(nodesOf(before), nodesOf(things), false);
    const aiSnapshot = writeOutline(nodesOf(this.#page)).join('\n');
    return {
      ...(aiSnapshot ? { aiSnapshot, snapshotKind: 'full' } : { unread: 'blank' }),
      ...(isPainted(things, this.#size) && { canvasDominant: true }),
      ...(changes.length > 0 && { changes, isOther: true }),
      ...(changes.length === 0 && isSamePicture && { isOther: false }),
    };
  }

  /** The control at a point in the device's own pixels, or else the text there. Nothing where nothing is known. */
  touch(x: number, y: number): ClickTarget | undefined {
    const hit = this.#things
      .filter(({ area }) => isWithin({ x, y, width: 0, height: 0 }, area))
      .toSorted((one, other) => sizeOf(one.area) - sizeOf(other.area));
    // Many apps take taps on all of the screen, to put the keyboard away.
    const isMeant = (thing: Thing) => isControl(thing) && sizeOf(thing.area) < DOMINANT_SHARE * this.#size;
    const thing = hit.find(isMeant) ?? hit.find(({ name }) => name);
    if (!thing) return undefined;
    this.#tapped.set(thing.element.app, thing);
    if (thing.role === 'textbox') this.#field = thing;
    const { role, element } = thing;
    const name = (thing.name || this.#wordsIn(thing.area)).slice(0, LONGEST_NAME);
    return { tag: '', role, text: name, accessibleName: name, disabled: element.enabled === false };
  }

  /** Whether whatever came after the app may be anybody's: links are no buttons to the phone. */
  hasLeftByLink(app: string | undefined): boolean {
    const last = this.#tapped.get(app);
    return last !== undefined && !/Button$/.test(last.element.type ?? '');
  }

  /** The app begins anew. */
  forgetTaps(): void {
    this.#tapped.clear();
  }

  /** Into which typing goes. */
  get field(): { name: string; value: string } | undefined {
    return this.#field;
  }

  /** A row that can be tapped has its words in its parts. */
  #wordsIn(area: Rectangle): string {
    return this.#things
      .filter(thing => thing.name && isWithin(thing.area, area))
      .map(({ name }) => name)
      .join(' ');
  }
}

// ---- Reading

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

/** A finger that goes up takes the screen's content along. Whatever else it does, such as refreshing a list, does not. */
function hasScrolled(before: readonly Thing[], after: readonly Thing[], swiped: unknown): boolean {
  const direction = { up: -1, down: 1 }[String(swiped)];
  if (!direction) return false;
  const places = new Map(before.filter(({ name }) => name).map(thing => [keyOf(thing), thing.area.y]));
  return after.some(thing => {
    const place = places.get(keyOf(thing));
    return place !== undefined && (thing.area.y - place) * direction > 0;
  });
}

/** What stands on both is the same. */
function joined(page: readonly Thing[], screen: readonly Thing[], swiped: unknown): Thing[] {
  const seen = new Map<string, number>();
  for (const thing of screen) seen.set(keyOf(thing), (seen.get(keyOf(thing)) ?? 0) + 1);
  const others = page.filter(thing => {
    const left = seen.get(keyOf(thing)) ?? 0;
    seen.set(keyOf(thing), left - 1);
    return left <= 0;
  });
  return swiped === 'up' ? [...others, ...screen] : [...screen, ...others];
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
