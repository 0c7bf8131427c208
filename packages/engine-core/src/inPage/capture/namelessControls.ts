// People also click things without any text: the star of a mail, the handle of a slider. Nothing in the document sets
// them apart from decoration, so the page's own interest in them has to.
import { frameworkHandlerOf, hasInlineHandler, isControl } from '../elements/controls.ts';
import { onListening } from '../elements/listeners.ts';
import { hasWords, namesOf } from '../elements/names.ts';
import { parentOf } from '../elements/tree.ts';

export interface NamelessControl {
  /** Names one element for as long as its document lives. */
  id: number;
  /** What the page calls it, or else its style. */
  name: string;
  /** In the document's own window. */
  box: Box;
  /** Those of the elements around it, the nearest first: a dialog lies over a list, but its button is not in it. */
  around: Box[];
}

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

const PRESSES = ['click', 'mousedown', 'pointerdown', 'touchstart'];
const SIZES = { least: 5, most: 120 };
const MOST_CONTROLS = 40;
const MOST_SEARCHED = 2000;

const listening = new Set<WeakRef<Element>>();
const known = new WeakSet<Element>();

onListening((element, type) => {
  if (!PRESSES.includes(type) || known.has(element)) return;
  known.add(element);
  listening.add(new WeakRef(element));
});

function* elementsThatListen(): Generator<Element> {
  for (const reference of listening) {
    const element = reference.deref();
    if (element) yield element;
    else listening.delete(reference);
  }
}

const ICONS = 'i, svg, img, span:empty, div:empty, [tabindex]:empty';

function candidates(): Set<Element> {
  const icons = [...document.querySelectorAll(ICONS)].slice(0, MOST_SEARCHED);
  const pressed = icons
    .flatMap(icon => [icon, icon.parentElement ?? icon])
    .filter(
      element =>
        element.hasAttribute('tabindex') || hasInlineHandler(element) || frameworkHandlerOf(element) !== null,
    );
  return new Set([...elementsThatListen(), ...pressed]);
}

const ids = new WeakMap<Element, number>();
const byId = new Map<number, WeakRef<Element>>();

function idOf(element: Element): number {
  const id = ids.get(element) ?? byId.size + 1;
  if (!ids.has(element)) byId.set(id, new WeakRef(element));
  ids.set(element, id);
  return id;
}

export const namelessControl = (id: number): Element | undefined => byId.get(id)?.deref();

export function namelessControls(): NamelessControl[] {
  const found: NamelessControl[] = [];
  const isSeen = new Map<string, boolean>();
  for (const element of candidates()) {
    if (found.length === MOST_CONTROLS) break;
    // Nearly all have a text, and whole tables may listen cell by cell.
    if (!element.isConnected || hasText(element) || isControl(element)) continue;
    if (element.matches('input, label, canvas, iframe')) continue;
    const box = boxOf(element);
    const { width, height } = box;
    const isSmall = [width, height].every(side => side >= SIZES.least && side <= SIZES.most);
    if (!isSmall || !element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue;
    if (element.querySelector('a, button, input, select, textarea')) continue;
    // Tables put such handles between all their cells, and those of one style look alike.
    const style = `${element.localName} ${element.getAttribute('class')} ${element.childElementCount}`;
    if (!isSeen.has(style))
      isSeen.set(style, [element, ...element.querySelectorAll('*')].some(drawsSomething));
    if (!isSeen.get(style)) continue;
    const name = namesOf(element)[0] ?? (testNameOf(element) || styleNameOf(element));
    if (name) found.push({ id: idOf(element), name, box, around: boxesAround(element) });
  }
  return found;
}

/** The driver tells of these, but not what an icon makes of them. Without an icon they are nameless for people, too. */
export function* controlsWithoutName(): Generator<{ control: Element; name: string }> {
  for (const control of document.querySelectorAll('button, a, [role=button]')) {
    if (hasWords(control.textContent) || control.querySelector('[aria-label], [alt]:not([alt=""])')) continue;
    // To the driver, the sign that is drawn as an icon is a better name than a title.
    const title = [control, ...control.querySelectorAll('[title]')]
      .map(each => each.getAttribute('title')?.trim())
      .find(Boolean);
    const [known = title] = namesOf(control);
    if (known && known === title) yield { control, name: title };
    if (known || hasText(control)) continue;
    const icons = [...control.querySelectorAll('[class]')].filter(isDrawn);
    const styles = [...icons.flatMap(icon => [...icon.classList]), ...[...control.classList].filter(isIcon)];
    const name = testNameOf(control) || wordsOfStyles(styles);
    if (name) yield { control, name };
  }
}

function isDrawn(element: Element): boolean {
  const { width, height } = boxOf(element);
  return Math.min(width, height) >= SIZES.least;
}

function drawsSomething(element: Element): boolean {
  if (element.matches('svg, img, video, object')) return true;
  const { backgroundImage, backgroundColor, borderStyle, boxShadow, maskImage } = getComputedStyle(element);
  return (
    [backgroundImage, borderStyle, boxShadow, maskImage].some(each => each !== 'none') ||
    !/^rgba\(.*, 0\)$/.test(backgroundColor) ||
    ['::before', '::after'].some(
      part => !['none', 'normal', '""'].includes(getComputedStyle(element, part).content),
    )
  );
}

function boxOf(element: Element): Box {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}

function boxesAround(element: Element): Box[] {
  const parent = parentOf(element);
  return parent ? [boxOf(parent), ...boxesAround(parent)] : [];
}

const hasText = (element: Element): boolean => /\S/.test(element.textContent);

/** Libraries of icons and components begin all their names in the same way. */
const PREFIX = /^(?:fa[bslrd]?|icon|ico|bi|mdi|ri|ti|lucide|ui|js|el|ant|mui|chakra)$/i;

const isIcon = (name: string): boolean => /^(?:fa[bslrd]?|icon|ico|bi|mdi|ri|ti|lucide)-./i.test(name);

/** What it is, everybody sees by its role. */
const KIND = /^(?:button|btn|link|image|img|(?:icon)?(?:wrapper|container))$/i;

/** Some tools put letters by chance in front of the name that the developer has given: "css-qniqsp-Toggle". */
const MADE_UP = /^css-[a-z\d]+-?/;

/** "fa fa-star" and "mail__star" are stars. What a tool has made up says nothing. */
function wordsIn(className: string): string {
  const name = className.replace(MADE_UP, '');
  if (/\d|[A-Z].*[A-Z].*[A-Z]/.test(name)) return '';
  const words = name.split(/[-_]+/).filter(word => word && !PREFIX.test(word) && !KIND.test(word));
  return words.join(' ');
}

/** What the application's own tests call it: by the widest box that holds nothing else. */
function testNameOf(element: Element): string {
  const parent = element.parentElement;
  const isAlone = parent && parent.childElementCount === 1 && !hasText(parent);
  return (isAlone && testNameOf(parent)) || wordsIn(element.getAttribute('data-testid') ?? '');
}

const styleNameOf = (element: Element): string => {
  const inside = element.querySelector('[class]') ?? element;
  return wordsOfStyles([...element.classList, ...inside.classList]);
};

/** Styled components have one class that begins so, and another of nothing but letters by chance. */
const MARKS_STYLED = /^sc-/;
const MAY_BE_CHANCE = /^(?:sc-.*|[a-zA-Z]+)$/;

function wordsOfStyles(names: readonly string[]): string {
  const isStyled = names.some(name => MARKS_STYLED.test(name));
  const written = isStyled ? names.filter(name => !MAY_BE_CHANCE.test(name)) : names;
  for (const name of [...written.filter(isIcon), ...written]) {
    const words = wordsIn(name);
    // A style that boxes with a text have, too, tells nothing of this one.
    if (words && ![...document.getElementsByClassName(name)].some(hasText)) return words;
  }
  return '';
}
