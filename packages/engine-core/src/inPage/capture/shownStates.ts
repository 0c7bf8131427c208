// States of entries, cells and rows that the driver leaves out: it tells them of some roles only, and never by a look.
import { ChangedElements } from '../changes/changedElements.ts';
import { labelsOf } from '../elements/names.ts';
import { boxesOutOfSight, chosenEntries, greyedEntries } from './looks.ts';
import { controlsWithoutName } from './namelessControls.ts';
import { spannedCells } from './spannedCells.ts';

type States = Record<string, string | true>;

export interface ShownState {
  /** Of the elements that may stand for it in an outline, the best first. */
  places: { role: string; box: string }[];
  states: States;
}

const TOLD = ['disabled', 'selected', 'pressed', 'checked', 'current'];
const TELLS = TOLD.map(name => `[aria-${name}]:not([aria-${name}=false], [aria-${name}=""])`).join();
const TICKED = 'input:is([type=checkbox], [type=radio]):checked';
/** Nobody reads more, and whole calendars may be disabled. */
const MOST_STATES = 300;

const sinceLastLook = new ChangedElements();

export function shownStates(): ShownState[] {
  const changed = sinceLastLook.take();
  const found: ShownState[] = [];
  const add = (elements: Element[], states: States): void => {
    const places = elements.filter(each => each.getClientRects().length > 0).map(placeOf);
    if (places.length > 0 && found.length < MOST_STATES) found.push({ places, states });
  };
  for (const element of document.querySelectorAll(TELLS))
    add(withOnlyChildren(element), statesToldBy(element));
  for (const input of document.querySelectorAll(TICKED)) {
    // People see its caption, drawn as a switch or a star.
    if (!input.checkVisibility({ visibilityProperty: true }))
      for (const label of labelsOf(input)) add(withOnlyChildren(label), { checked: true });
  }
  for (const entry of greyedEntries(changed)) add(entry, { looks: 'disabled' });
  for (const { element, looks } of chosenEntries()) add(withOnlyChildren(element), { looks });
  for (const box of boxesOutOfSight(changed)) add(withOnlyChildren(box), { looks: 'hidden' });
  for (const { control, name } of controlsWithoutName()) add([control], { name });
  for (const { cell, column } of spannedCells()) add([cell], { column });
  return found;
}

function statesToldBy(element: Element): States {
  const told = TOLD.map(name => [name, element.getAttribute(`aria-${name}`)?.toLowerCase()] as const);
  return Object.fromEntries(
    told.flatMap(([name, value]) => (!value || value === 'false' ? [] : [[name, value === 'true' || value]])),
  );
}

/** The driver leaves out boxes that hold a single thing. */
function withOnlyChildren(element: Element): Element[] {
  const [child] = element.children;
  return child && element.childElementCount === 1 ? [element, ...withOnlyChildren(child)] : [element];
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
