// What people see at a glance and no attribute tells: that an entry is greyed out, or that one is chosen. Pages grey and
// colour things for many reasons, so each needs a second sign besides its look.
import { showsHand } from '../elements/controls.ts';
import { closest, entryAround, parentOf } from '../elements/tree.ts';
import { entriesWithMovedMark } from './movedMarks.ts';

const MOST_SEARCHED = 2000;
const MOST_COMPARED = 300;
const LONGEST_ENTRY = 80;
/** How far the box of an entry may lie around its text. */
const MOST_LEVELS = 5;
const CLEARLY_PALER = 0.7;

/** What the driver tells itself, and the colours of a text. */
const NO_ENTRY = ':disabled, [aria-disabled=true], [contenteditable], pre, code, [role=alert], [role=status]';
/** Some classes only say how it would look: "disabled:opacity-50". */
const CALLED_DISABLED = '[class*=disabled i]:not([class*="disabled:" i], [class*="disabled]" i])';

/** Parts with a first sign. Only a look at those beside them tells more. */
const suspects = new Set<Element>();

/** From the innermost element of each greyed entry to its outermost. `changed` are those that were not looked at yet. */
export function* greyedEntries(changed: Iterable<Element>): Generator<Element[]> {
  const popups = new Map<Element, boolean>();
  let searched = 0;
  for (const part of changed) {
    suspects.delete(part);
    if (searched > MOST_SEARCHED || !isLastPart(part)) continue;
    searched += 1;
    if (signOf(part, popups)) suspects.add(part);
  }
  let compared = 0;
  for (const part of suspects) {
    if (!part.isConnected) suspects.delete(part);
    const sign = part.isConnected && signOf(part, popups);
    const entry = sign && greyedEntryOf(part, sign);
    if (entry) yield entry;
    compared += 1;
    if (compared > MOST_COMPARED) return;
  }
}

export function looksDisabled(element: Element): boolean {
  const part = firstPartIn(element);
  const sign = part && signOf(part, new Map());
  return sign !== undefined && greyedEntryOf(part!, sign) !== undefined;
}

/** In a menu, it is a sign as well when only the others show the hand. */
function signOf(part: Element, popups: Map<Element, boolean>): 'marked' | 'without hand' | undefined {
  if (isMarkedDisabled(part)) return 'marked';
  return !showsHand(part) && isInPopup(part, popups) ? 'without hand' : undefined;
}

function greyedEntryOf(part: Element, sign: 'marked' | 'without hand'): Element[] | undefined {
  // Editors hide a text for as long as they show a field in its place.
  if (part.closest(NO_ENTRY) || !part.checkVisibility({ visibilityProperty: true, opacityProperty: true }))
    return undefined;
  // The pointer itself brings out the hand. And white on a colour beside black on white is the chosen one.
  const tellsHand = (other: Element): boolean =>
    showsHand(other) && !other.matches(':hover') && isLightOnDark(other) === isLightOnDark(part);
  return entryPalerThanOthers(
    part,
    other => !isMarkedDisabled(other) && (sign === 'marked' || tellsHand(other)),
  );
}

function isMarkedDisabled(part: Element): boolean {
  const { cursor, pointerEvents } = getComputedStyle(part);
  if (cursor === 'not-allowed' || part.closest(CALLED_DISABLED)) return true;
  // Many layers let clicks through, such as the coloured text of an editor.
  return pointerEvents === 'none' && opacityOf(part) < CLEARLY_PALER;
}

/** Where a text stands, or an icon in the place of one. */
const isLastPart = (element: Element): boolean =>
  element.childElementCount === 0
    ? element.textContent.trim() !== '' || element.matches(CALLED_DISABLED)
    : [...element.childNodes].some(node => node instanceof Text && node.data.trim() !== '');

function isInPopup(element: Element, known: Map<Element, boolean>): boolean {
  const answer = known.get(element);
  if (answer !== undefined) return answer;
  const { position, zIndex } = getComputedStyle(element);
  const floats = (position === 'absolute' || position === 'fixed') && zIndex !== 'auto';
  const parent = parentOf(element);
  const isInside = (floats && isSmall(element)) || (parent !== null && isInPopup(parent, known));
  known.set(element, isInside);
  return isInside;
}

const isSmall = (element: Element): boolean => {
  const { width, height } = element.getBoundingClientRect();
  return width * height < (innerWidth * innerHeight) / 2;
};

const FIELDS = 'input:not([type=checkbox], [type=radio]), textarea, select';
const holdsField = (element: Element): boolean => element.querySelector(FIELDS) !== null;
/** What is called disabled around it may be no more than an effect of its entries, and other lists have other colours. */
const LISTS = 'ul, ol, [role=listbox], [role=menu]';

/** Compares an entry with those beside it that can be used. */
function entryPalerThanOthers(part: Element, isUsable: (part: Element) => boolean): Element[] | undefined {
  const entry: Element[] = [];
  let element: Element | null = part;
  while (element && entry.length < MOST_LEVELS && element.textContent.length <= LONGEST_ENTRY) {
    // Many forms have pale captions, and a field says itself whether it can be used.
    if (holdsField(element) || element.matches(LISTS)) return undefined;
    entry.push(element);
    const usableBeside = (most: number) =>
      besides(element!, most)
        .filter(each => isAlike(each, element!) && !holdsField(each))
        .flatMap(each => firstPartIn(each) ?? [])
        .filter(isUsable);
    const near = usableBeside(MOST_BESIDE);
    // In a menu, those next to it may all be greyed out, or mere lines.
    const usable = near.length > 0 ? near : usableBeside(LONGEST_MENU);
    if (usable.length > 0) {
      const strengths = usable.map(strengthOf).sort((one, other) => one - other);
      const usual = strengths[Math.floor(strengths.length / 2)]!;
      return strengthOf(part) < usual * CLEARLY_PALER ? entry : undefined;
    }
    element = parentOf(element);
  }
  return undefined;
}

/** Entries have their style in common; a hint beside a button has one of its own. */
const isAlike = ({ classList: one }: Element, { classList: other }: Element): boolean =>
  one.length === 0 || other.length === 0 || [...one].some(name => other.contains(name));

const MOST_BESIDE = 5;
const LONGEST_MENU = 30;

/** The nearest ones of its kind, before and behind it. */
function besides(element: Element, most = MOST_BESIDE): Element[] {
  const found: Element[] = [];
  for (const next of ['previousElementSibling', 'nextElementSibling'] as const) {
    let count = 0;
    for (let each = element[next]; each && count < most; each = each[next]) {
      if (each.localName === element.localName) found.push(each);
      count += 1;
    }
  }
  return found;
}

function firstPartIn(element: Element): Element | undefined {
  if (isLastPart(element)) return element;
  return [...element.querySelectorAll('*')].find(isLastPart);
}

/** How much it stands out from its background, from 0 to 1. */
function strengthOf(part: Element): number {
  const colour = colourIn(getComputedStyle(part).color);
  return colour
    ? opacityOf(part) * colour.alpha * Math.abs(colour.light - lightBehind(part))
    : opacityOf(part);
}

const isLightOnDark = (part: Element): boolean =>
  (colourIn(getComputedStyle(part).color)?.light ?? 0) > lightBehind(part);

function lightBehind(part: Element): number {
  const isFilled = (each: Element) => (colourIn(getComputedStyle(each).backgroundColor)?.alpha ?? 0) > 0.5;
  const filled = closest(part, isFilled);
  return (filled && colourIn(getComputedStyle(filled).backgroundColor)?.light) ?? 1;
}

function opacityOf(part: Element): number {
  let opacity = 1;
  for (let element: Element | null = part; element; element = parentOf(element))
    opacity *= Number(getComputedStyle(element).opacity);
  return opacity;
}

interface Colour {
  light: number;
  alpha: number;
}

/** Nothing for the colour spaces that hardly any page uses. */
function colourIn(css: string): Colour | undefined {
  const [red, green, blue, alpha = 1] = css.startsWith('rgb') ? (css.match(/[\d.]+/g) ?? []).map(Number) : [];
  if (red === undefined || green === undefined || blue === undefined) return undefined;
  return { light: (0.3 * red + 0.59 * green + 0.11 * blue) / 255, alpha };
}

const CHOSEN = ['selected', 'active', 'current', 'checked', 'chosen', 'pressed', 'toggled'];
const CALLED_CHOSEN = CHOSEN.map(word => `[class*=${word} i]`).join();
/** Not "inactive", "not-selected" or "after-selected", nor "active:bold" for what would be, nor "text-current" for a colour. */
const SAYS_CHOSEN = new RegExp(
  `(?<![a-z]|(?:text|fill|stroke|bg|border|ring|outline|not|non|no|has|hide|before|after)[-_ ])(?:${CHOSEN.join('|')})(?![a-z:\\]]|[-_]none)`,
  'i',
);
/** Elsewhere it marks the words of a search, or code, and in calendars the present day. */
const CHOSEN_IN_TABLES = ':is(td, th, tr)[class*=highlight i]:not([class*=today i])';

const isOrHolds = (element: Element, selector: string): boolean =>
  element.matches(selector) || element.querySelector(selector) !== null;

/** These say it themselves, whatever they and the parts around them are called. */
const BOXES_TO_TICK = 'input[type=checkbox], input[type=radio]';
/** People are on one page at a time, and a menu that tells which needs no guess about its other entries. */
const OPEN_PAGE = '[aria-current=page]';

const isCalledChosen = (element: Element): boolean =>
  element.matches(CHOSEN_IN_TABLES) ||
  // "MuiSelected" and "is-selected" both say it.
  SAYS_CHOSEN.test((element.getAttribute('class') ?? '').replace(/([a-z])([A-Z])/g, '$1 $2'));

const SURELY_CHOSEN = /selected|checked|chosen|pressed|toggled/i;

/** Where several can be selected, one more may be the current one. */
const isOnlyCurrent = (element: Element): boolean => {
  const words = element.getAttribute('class') ?? '';
  return /current/i.test(words) && !/active/i.test(words) && !SURELY_CHOSEN.test(words);
};

/** In an open menu, the active entry is that under the pointer, or the one that Enter would take. */
const isOnlyPointedAt = (element: Element, popups: Map<Element, boolean>): boolean =>
  !SURELY_CHOSEN.test(element.getAttribute('class') ?? '') && isInPopup(element, popups);

/** Whole widgets, and fields that somebody fills in, are called active as well. */
const isOnlyInUse = (element: Element): boolean =>
  !SURELY_CHOSEN.test(element.getAttribute('class') ?? '') &&
  (element.matches(WIDGETS) || element.querySelector('input, textarea, select') !== null);
const WIDGETS = 'main, section, dialog, [role=dialog], [role=region], [role=status]';

/** Seen beside others that were not. Once all are chosen, nothing is left to compare them with. */
const knownChosen = new WeakSet<Element>();

export function* chosenEntries(): Generator<{ element: Element; looks: 'selected' | 'current' }> {
  const popups = new Map<Element, boolean>();
  for (const element of document.querySelectorAll(`${CALLED_CHOSEN}, ${CHOSEN_IN_TABLES}`)) {
    if (!isCalledChosen(element) || isOrHolds(element, BOXES_TO_TICK) || isOnlyInUse(element)) continue;
    if (element.textContent.length > LONGEST_ENTRY * MOST_LEVELS) continue;
    if (isOnlyPointedAt(element, popups)) continue;
    const entry = entryAround(element);
    const beside = besides(entry);
    if (beside.some(each => isAlike(each, entry) && isOrHolds(each, OPEN_PAGE))) continue;
    const unchosen = beside.filter(each => !holdsChosen(each));
    // Of three files all may be chosen, two of them and the current one: then these are what to compare with.
    const others = unchosen.length > 0 ? unchosen : beside.filter(each => marksIn(each) !== marksIn(entry));
    const compared = others.map(each => looksUnlike(entry, each)).filter(each => each !== undefined);
    const unlike = compared.filter(Boolean).length;
    // One of them may be chosen as well, and say so in another way.
    const isChosen =
      compared.length > 0
        ? unlike * 2 > compared.length
        : [entry, ...beside].some(each => knownChosen.has(each));
    if (!isChosen && !isFramedCell(element)) continue;
    knownChosen.add(entry);
    yield { element, looks: isOnlyCurrent(element) ? 'current' : 'selected' };
  }
  for (const element of entriesWithMovedMark())
    if (!isCalledChosen(element)) yield { element, looks: 'selected' };
}

/** Sheets draw a frame over the current cell, which itself looks like any other. */
const isFramedCell = (element: Element): boolean =>
  element.matches('td.current') && element.closest('table')?.querySelectorAll('td.current').length === 1;

const holdsChosen = (entry: Element): boolean =>
  isCalledChosen(entry) || (entry.firstElementChild !== null && holdsChosen(entry.firstElementChild));

const marksIn = (entry: Element): string =>
  [entry, ...entry.querySelectorAll(CALLED_CHOSEN)]
    .flatMap(each => [...each.classList].filter(name => SAYS_CHOSEN.test(name)))
    .join();

/** Whether the entries themselves differ, or what fills both of them. In a toolbar, these may be things of different kinds. */
function looksUnlike(entry: Element, other: Element): boolean | undefined {
  if (entry.localName !== other.localName) return undefined;
  if (lookOf(entry) !== lookOf(other)) return true;
  const [inside, otherInside] = [entry.firstElementChild, other.firstElementChild];
  if (inside === null || otherInside === null) return false;
  // Some have a layer of colour in every entry, and only that of the chosen one shows. Fields show theirs while in use.
  const hasOwnLayer = getComputedStyle(inside).opacity !== getComputedStyle(otherInside).opacity;
  return (hasOwnLayer && !holdsField(entry)) || looksUnlike(inside, otherInside);
}

/** All that sets a chosen entry apart. */
function lookOf(element: Element): string {
  const looks = [undefined, '::before', '::after'].flatMap(layer => {
    const style = getComputedStyle(element, layer);
    if (layer && style.content === 'none') return [];
    const { backgroundColor, backgroundImage, color, fontWeight, boxShadow, outlineStyle, borderColor } =
      style;
    return [backgroundColor, backgroundImage, color, fontWeight, boxShadow, outlineStyle, borderColor];
  });
  return looks.join();
}
