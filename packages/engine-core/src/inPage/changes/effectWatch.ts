import { areAllHidden, hiddenParts } from '../capture/outOfSight.ts';
import { onDocumentChange, onScroll } from '../domObserver.ts';
import { controlAround, isControl } from '../elements/controls.ts';
import { isTextField } from '../elements/names.ts';
import { elementsIn, isWithin, parentOf } from '../elements/tree.ts';
import { focusedElement } from '../fields/fieldState.ts';
import { GrowingTexts } from './growingTexts.ts';
import { Motion } from './motion.ts';
import { Rhythm } from './rhythm.ts';
import { ScrollPositions } from './scrolling.ts';
import { FieldValues, readText, withoutNumbers } from './silentState.ts';
import { now } from './time.ts';
import { isBlank, waitingSigns } from './waitingSigns.ts';

/** Signs of an effect that leaves the document as it is. */
const SIGNS = [
  ...['input', 'change', 'invalid', 'toggle', 'fullscreenchange', 'beforeprint'],
  ...['copy', 'cut', 'play', 'pause', 'seeking', 'volumechange'],
];
const INPUTS = ['pointermove', 'pointerdown', 'pointerup', 'keydown', 'wheel', 'drop'];

/** The browser takes some frames to begin. */
const GLIDING_BEGINS_MS = 100;

const rhythms = new WeakMap<Node, Rhythm>();
export let lastInput = Number.NEGATIVE_INFINITY;
/** Of the whole document, whatever inputs came since. */
export let lastChange = Number.NEGATIVE_INFINITY;
/** Of those that go on all the time. */
export let lastRoutine = Number.NEGATIVE_INFINITY;

/**
 * Whether anything in its entry of a list has changed since then, even if that changes all the time: rows of orders that
 * count their seconds may be another order's by now.
 */
export function entryHasChanged(element: Element, since: number): boolean {
  let entry: Element | undefined;
  for (let around: Element | null = element; around && around !== document.body; around = parentOf(around))
    if (hasLikeBeside(around)) entry = around;
  if (!entry) return false;
  const nodes = document.createTreeWalker(entry);
  for (let node: Node | null = entry; node; node = nodes.nextNode())
    if ((rhythms.get(node)?.last ?? since) > since) return true;
  return false;
}

const hasLikeBeside = ({
  localName,
  className,
  previousElementSibling,
  nextElementSibling,
}: Element): boolean =>
  [previousElementSibling, nextElementSibling].some(
    beside => beside?.localName === localName && beside.className === className,
  );

/** Tells what an input has changed from what changes anyway. One is always running: the latest. */
class EffectWatch {
  readonly isArmed: boolean;
  lastChange: number | undefined;
  leaving: NavigateEvent | undefined;
  /** Milliseconds until what the input has set in motion arrives. */
  motionLeft = 0;
  readonly start = now();
  private readonly motion = new Motion();
  private readonly growing = new GrowingTexts();
  private focus = focusedElement();
  /** What people could read before the input. */
  readonly text: string;
  /** The browser has found nothing to object to, or the page never asked it. */
  hasSentForm = false;
  /** The agent has got a picture since the input. */
  isTold = false;
  private readonly fields: FieldValues | undefined;
  private readonly scrolling = new ScrollPositions();
  private readonly gliding = new Set<Node>();
  private glidesBy = 0;
  private target: Element | undefined;
  private isDrag = false;
  private hasClicked = false;
  /** Where somebody was writing before the input, with all that is there for this field alone. */
  private readonly left: Element | undefined;
  private readonly signsBefore: WeakSet<Element>;
  private readonly unseen: readonly Element[];

  /** Only an input arms it. What happens in a document that has just come is all an effect. */
  constructor(isArmed: boolean) {
    this.isArmed = isArmed;
    this.signsBefore = new WeakSet(isArmed ? waitingSigns() : []);
    this.unseen = isArmed ? hiddenParts() : [];
    this.text = isArmed ? readText() : '';
    if (isArmed) this.fields = new FieldValues();
    this.left = isArmed && this.focus && isTextField(this.focus) ? ownPlaceOf(this.focus) : undefined;
  }

  /** Notes a change unless its place changes like this all the time. */
  note(place: Node): void {
    const time = now();
    const rhythm = rhythms.get(place) ?? new Rhythm();
    if (this.isArmed && !this.isTold) this.growing.note(place, time, rhythm.wentOnUntil(this.start));
    if (rhythm.isRoutine(time, lastInput)) lastRoutine = time;
    else this.noteChange(time);
    rhythms.set(place, rhythm);
  }

  /**
   * A field takes back its frame and its caption when somebody presses another control, whatever that does. Who presses
   * beside all controls wants to leave the field, and to see what it says then.
   */
  isByLeaving(place: Node): boolean {
    return !this.hasClicked && place instanceof Element && this.isLeft(place);
  }

  private isLeft(place: Element): boolean {
    const { left, target } = this;
    if (!left || !isWithin(place, left) || !target || !controlAround(target)) return false;
    const focused = focusedElement();
    return !focused || !isWithin(focused, left);
  }

  noteClick(): void {
    this.hasClicked = true;
  }

  noteInput(event: Event): void {
    const path = event.composedPath();
    if (event.type === 'pointerdown') this.motion.notePress();
    if (event.type === 'pointermove') this.isDrag ||= (event as PointerEvent).buttons > 0;
    if (path[0] instanceof Element) this.target ??= path[0];
    this.scrolling.touch(path);
  }

  noteScrolling(scroller: Node, hasArrived: boolean): void {
    if (hasArrived) this.gliding.delete(scroller);
    else if (this.scrolling.hasMoved(scroller)) {
      this.note(scroller);
      this.gliding.add(scroller);
    }
  }

  expectGliding(): void {
    this.glidesBy = now() + GLIDING_BEGINS_MS;
  }

  /** On the way to the next slide, a busy machine may draw none for a frame or two. */
  isGliding(): boolean {
    return now() < this.glidesBy || [...this.gliding].some(each => each.isConnected);
  }

  /** Looks for effects that no event tells of: set by a script, or by styles alone. */
  look(): void {
    this.motionLeft = this.motion.left(
      (element, isByPointer) => this.isHovered(element, isByPointer) || this.isLeft(element),
    );
    const hasEffect =
      this.motionLeft > 0 ||
      this.fields?.haveChanged() ||
      this.focusHasMoved() ||
      (this.isArmed && this.lastChange === undefined && this.showsOtherText());
    if (hasEffect) this.noteChange(now());
  }

  private noteChange(time: number): void {
    this.lastChange = time;
    lastChange = time;
  }

  private showsOtherText(): boolean {
    const text = readText();
    return text !== this.text && withoutNumbers(text) !== withoutNumbers(this.text);
  }

  /** Many messages stand ready from the beginning, and only come into sight. */
  bringsIntoSight(): boolean {
    return !areAllHidden(this.unseen);
  }

  /** A new document is not done either as long as it is empty. */
  asksToWait(): boolean {
    if (!this.isArmed && isBlank()) return true;
    return this.lastChange !== undefined && waitingSigns().some(sign => !this.signsBefore.has(sign));
  }

  isWriting(): boolean {
    return this.growing.isWriting(now());
  }

  private focusHasMoved(): boolean {
    const before = this.focus;
    this.focus = focusedElement();
    return this.focus !== null && this.focus !== before && !this.isTouched(this.focus);
  }

  /**
   * Cards rise under the pointer. But once a press has an effect, what its target stands in may be closing, and boards
   * only take over a card that was dragged when it has arrived.
   */
  private isHovered(element: Element, isByPointer: boolean): boolean {
    if (this.isDrag) return false;
    if (isByPointer || this.lastChange === undefined) return this.isTouched(element);
    const control = this.target && controlAround(this.target);
    return !!control && isWithin(element, control);
  }

  /** The browser gives the focus to whatever is pressed, and pages colour it. Neither means that it works. */
  private isTouched(element: Element): boolean {
    const { target } = this;
    if (!target) return false;
    const control = controlAround(target);
    return isWithin(target, element) || (control !== null && isWithin(element, control));
  }
}

export let effectWatch = new EffectWatch(false);

export function armEffectWatch(): void {
  lastInput = now();
  effectWatch = new EffectWatch(true);
}

function ownPlaceOf(field: Element): Element {
  const around = parentOf(field);
  const isOwn = around && [...elementsIn(around)].every(each => isWithin(each, field) || !isControl(each));
  return isOwn && around !== document.body ? ownPlaceOf(around) : field;
}

onDocumentChange(changes => {
  const isEffect = ({ type, target }: MutationRecord) =>
    type !== 'attributes' || !effectWatch.isByLeaving(target);
  for (const place of new Set(changes.filter(isEffect).map(({ target }) => target))) effectWatch.note(place);
});

for (const type of SIGNS) {
  const noteSign = ({ target }: Event) => {
    const place = target instanceof Node ? target : document;
    if (type !== 'change' || !effectWatch.isByLeaving(place)) effectWatch.note(place);
  };
  addEventListener(type, noteSign, true);
}
addEventListener('click', () => effectWatch.noteClick(), true);
addEventListener(
  'submit',
  () => {
    effectWatch.hasSentForm = true;
  },
  true,
);
for (const name of ['scroll', 'scrollTo', 'scrollBy', 'scrollIntoView'] as const)
  for (const scroller of [Element.prototype, window] as Partial<Element>[])
    if (scroller[name])
      scroller[name] = new Proxy(scroller[name], {
        apply(scroll, target, args) {
          if (args[0]?.behavior === 'smooth') effectWatch.expectGliding();
          return Reflect.apply(scroll, target, args);
        },
      });
onScroll((scroller, hasArrived) => effectWatch.noteScrolling(scroller, hasArrived));
for (const type of INPUTS) {
  const noteInput = (event: Event) => {
    if (!event.isTrusted) return;
    lastInput = now();
    effectWatch.noteInput(event);
  };
  addEventListener(type, noteInput, { capture: true, passive: true });
}

navigation.addEventListener('navigate', event => {
  effectWatch.note(document);
  effectWatch.leaving = event.destination.sameDocument ? undefined : event;
});

/** A control that copies something often shows nothing at all. */
const noted = <Copy extends (data: never) => Promise<void>>(copy: Copy): Copy =>
  new Proxy(copy, {
    apply(_, clipboard, content) {
      effectWatch.note(document);
      return Reflect.apply(copy, clipboard, content);
    },
  });
// Only secure pages have a clipboard.
if (globalThis.Clipboard) {
  Clipboard.prototype.write = noted(Clipboard.prototype.write);
  Clipboard.prototype.writeText = noted(Clipboard.prototype.writeText);
}
