// States of entries, cells and rows that the driver leaves out: it tells them of some roles only, and never by a look.
import { ChangedElements } from '../changes/changedElements.ts';
import { shadowTrees } from '../domObserver.ts';
import { partsUnderBars } from '../elements/bars.ts';
import { isControl } from '../elements/controls.ts';
import { coveredParts } from '../elements/curtain.ts';
import { collapse, isTextField, labelsOf } from '../elements/names.ts';
import { elementsIn } from '../elements/tree.ts';
import { calendarEntries } from './calendarEntries.ts';
import { chosenEntries, greyedEntries } from './looks.ts';
import { controlsWithoutName } from './namelessControls.ts';
import { elementsWithoutPlace, unseenParts } from './outOfSight.ts';
import { partsAsSeen } from './seenOrder.ts';
import { spannedCells } from './spannedCells.ts';
import { showLastColours } from './stillness.ts';

type States = Record<string, string | true>;

export interface ShownState {
  /** Of the elements that may stand for it in an outline, the best first. Of parts, in the order in which people see them. */
  places: { role: string; box: string }[];
  states: States;
  /** All that is in them. What lies on top of one another has the same box. */
  texts: string;
  /** Words within a line are no element of the outline, but stand as a text in that around them. */
  words?: { text: string; around: string };
}

const TOLD = ['disabled', 'selected', 'pressed', 'checked', 'current'];
const TELLS = TOLD.map(name => `[aria-${name}]:not([aria-${name}=false], [aria-${name}=""])`).join();
const TICKED = 'input:is([type=checkbox], [type=radio]):checked';
/** Of others the driver tells where they stand. */
const DRAWN_SLIDERS = '[role=slider][aria-valuenow]:not(input)';
/** To the driver, those are a text like any other. Of a table, everybody tries its cells, and there may be thousands. */
const PLAIN_EDITORS = '[contenteditable]:not([contenteditable=false], [role], td, td *)';
/** Nobody reads more, and whole calendars may be disabled. */
const MOST_STATES = 300;

/** While a dialog is open, screen readers hear nothing of the page behind it. */
const SILENCED = '[aria-hidden=true]:has(a, button, input, select, textarea)';

const sinceLastLook = new ChangedElements();

export function shownStates(): ShownState[] {
  const changed = sinceLastLook.take();
  const found: ShownState[] = [];
  const add = (elements: Element[], states: States, words?: ShownState['words']): void => {
    const isTold = (each: Element) => states.looks === 'hidden' || each.getClientRects().length > 0;
    const places = elements.filter(isTold).map(placeOf);
    if (places.length > 0 && found.length < MOST_STATES)
      found.push({ places, states, texts: textsIn(elements[0]!), words });
  };
  for (const element of document.querySelectorAll(TELLS)) add(withLikes(element), statesToldBy(element));
  for (const input of document.querySelectorAll(TICKED)) {
    // People see its caption, drawn as a switch or a star.
    if (!input.checkVisibility({ visibilityProperty: true }))
      for (const label of labelsOf(input))
        if (label.checkVisibility()) add(withLikes(label), { checked: true });
  }
  const trees = [document, ...shadowTrees()];
  for (const tree of trees)
    for (const slider of tree.querySelectorAll(DRAWN_SLIDERS))
      add([slider], { text: slider.ariaValueText || slider.ariaValueNow! });
  const goOnColouring = showLastColours();
  for (const entry of greyedEntries(changed)) add(entry, { looks: 'disabled' });
  for (const { element, looks } of chosenEntries()) add(withLikes(element), { looks });
  goOnColouring();
  for (const { element, looks } of unseenParts(changed)) {
    // A button is there, whatever people see of the words in it.
    const likes = withLikes(element).filter(
      each => looks !== 'hidden' || !isControl(each) || element.contains(each),
    );
    add(likes, { looks }, wordsInLine(element));
  }
  for (const element of coveredParts()) add(withLikes(element), { looks: 'hidden' });
  for (const element of partsUnderBars()) add(withLikes(element), { looks: 'covered-by-bar' });
  for (const element of elementsWithoutPlace()) add(withFlatParent(element), { looks: 'hidden' });
  for (const { control, name } of controlsWithoutName()) add([control], { name });
  for (const { cell, column } of spannedCells()) add([cell], { column });
  for (const { entry, day } of calendarEntries()) add(entry, { 'calendar-day': day });
  for (const tree of trees)
    for (const editor of tree.querySelectorAll(PLAIN_EDITORS))
      if (isTextField(editor)) add(withLikes(editor), { editable: true });
  // The driver leaves the box out that says so, and then the names of all that is in it seem to have gone.
  for (const box of document.querySelectorAll(SILENCED))
    found.push({ places: withLikes(box).map(placeOf), states: { ariaHidden: true }, texts: '' });
  // They may hold a whole chat, and its words would not help to find it.
  for (const parts of partsAsSeen(changed))
    found.push({
      places: parts.flatMap(withOnlyChildren).map(placeOf),
      states: { isOrder: true },
      texts: '',
    });
  return found;
}

function statesToldBy(element: Element): States {
  const told = TOLD.map(name => [name, element.getAttribute(`aria-${name}`)?.toLowerCase()] as const);
  return Object.fromEntries(
    told.flatMap(([name, value]) => (!value || value === 'false' ? [] : [[name, value === 'true' || value]])),
  );
}

const NAMES = ['aria-label', 'alt', 'title', 'placeholder'];

function textsIn(element: Element): string {
  const texts: unknown[] = [element.textContent];
  for (const each of [element, ...elementsIn(element)]) {
    texts.push(each.shadowRoot?.textContent, (each as Partial<HTMLInputElement>).value);
    if (each instanceof HTMLSlotElement) texts.push(...each.assignedNodes().map(node => node.textContent));
    texts.push(...NAMES.map(name => each.getAttribute(name)));
  }
  return texts.filter(Boolean).join(' ');
}

function wordsInLine(element: Element): ShownState['words'] {
  const { parentElement, textContent } = element;
  if (!parentElement || getComputedStyle(element).display !== 'inline') return undefined;
  return { text: collapse(textContent), around: placeOf(parentElement).box };
}

/** Of boxes that hold a single thing, the driver tells only one. */
const withLikes = (element: Element): Element[] => [
  ...withOnlyChildren(element),
  ...withOnlyParents(element),
];

function withOnlyChildren(element: Element): Element[] {
  const child = hasOwnText(element) ? undefined : onlyChildOf(element);
  return child ? [element, ...withOnlyChildren(child)] : [element];
}

function withOnlyParents({ parentElement: around }: Element): Element[] {
  const isAlone = around && around !== document.body && !hasOwnText(around) && onlyChildOf(around);
  return isAlone ? [around, ...withOnlyParents(around)] : [];
}

function onlyChildOf({ children }: Element): Element | undefined {
  let only: Element | undefined;
  for (const child of children) {
    if (!child.checkVisibility()) continue;
    // Lists may be long.
    if (only) return undefined;
    only = child;
  }
  return only;
}

const hasOwnText = ({ childNodes }: Element): boolean =>
  [...childNodes].some(node => node instanceof Text && node.data.trim() !== '');

/** The driver takes a text for that of the component around it. One without any size shows nothing else. */
function withFlatParent(element: Element): Element[] {
  const { parentElement: parent } = element;
  const { width = 1, height = 1 } = parent?.getBoundingClientRect() ?? {};
  return parent && width * height === 0 ? [element, parent] : [element];
}

const ROLES: Record<string, string> = {
  a: 'link',
  li: 'listitem',
  tr: 'row',
  td: 'cell',
  th: 'columnheader',
};

function placeOf(element: Element): ShownState['places'][number] {
  const { x, y, width, height } = element.getBoundingClientRect();
  // The driver rounds them as well.
  const box = [x, y, width, height].map(Math.round).join(' ');
  return { role: element.getAttribute('role') ?? ROLES[element.localName] ?? element.localName, box };
}
