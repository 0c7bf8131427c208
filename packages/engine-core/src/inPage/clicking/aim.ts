import type { ClickedElement, ClickTarget } from '../../contracts/browserService.ts';
import { looksDisabled } from '../capture/looks.ts';
import { isStowed } from '../capture/outOfSight.ts';
import { after } from '../changes/time.ts';
import { controlAround, customControlAround, isControl, isOpaque, linkAround } from '../elements/controls.ts';
import { isTextField } from '../elements/names.ts';
import { closest, elementAt, elementsIn, isWithin, type Point } from '../elements/tree.ts';
import { focusedElement, optionText } from '../fields/fieldState.ts';
import { callIt, describeElement, describeTarget, targetAround } from './describeClick.ts';
import { drawnListOf } from './drawnLists.ts';
import {
  boxDrawnFor,
  bringIntoReach,
  findSpot,
  findWord,
  isInFrameOf,
  isOnPicture,
  isShapeOf,
  type Spot,
  visibleBoxes,
} from './findSpot.ts';
import { intoFrame } from './framePlace.ts';
import { guardPressOn } from './pressGuard.ts';

/** What a press is going to hit. */
export interface Aim {
  /** In this document's own window. Absent when no press can reach the target. */
  point?: Point;
  /** What lies over a target that cannot be reached; absent for one without a visible part. */
  coveredBy?: string;
  /** Nobody could type there either: a dialog has to be closed first, or a drawer to be opened. */
  isShutOff?: true;
  /** The element has left the page since it was found. */
  isGone: boolean;
  /** What to call the target in a sentence. */
  name: string;
  clickedElement: ClickedElement;
  clickTarget: ClickTarget;
  /** Greyed out, though the page does not tell so otherwise. */
  looksDisabled: boolean;
  /** Scripts cannot see here what a press does. */
  opaque: boolean;
  /** Address of the link that a press opens. */
  opens?: string;
  /** A native list, which the browser would open outside the page. */
  list?: NativeList;
  /** The browser asks for files after a press. */
  asksForFiles: boolean;
  /** Points only: nothing here reacts, but right beside it is this control. */
  beside?: string;
  /** Points only: a frame lies here, and this is the point in its own window. */
  inFrame?: Point;
  /** This document stands in a frame. */
  framed: boolean;
}

export interface NativeList {
  value: string;
  options: string[];
  /** The target is this option of it. */
  option?: string;
}

/** The host asks several questions about one press, so its target is kept here. */
interface Target {
  element: Element;
  /** The control that the press hits; null where there is none. */
  control: Element | null;
  /** What the record of the click is about. */
  subject: Element;
  isPoint: boolean;
  /** Where the press has to arrive, should the page put something else there. */
  place: string;
}
let target: Target | undefined;

export async function aimAtElement(element: Element, patience: number, clickCount: number): Promise<Aim> {
  // The options of a closed list never come into reach, but their list can be set.
  const isInClosedList = element instanceof HTMLOptionElement && element.getClientRects().length === 0;
  if (isInClosedList) return aimAt(element, {});
  const spot = await bringIntoReach(element, patience, clickCount === 0);
  const drawn = drawnListOf((element instanceof HTMLLabelElement && element.control) || element);
  if (drawn) return aimAt(drawn, await bringIntoReach(drawn, patience));
  return aimAt(element, (clickCount > 1 && spot.point && findWord(element)) || spot);
}

export function aimAtPoint(point: Point): Aim {
  const hit = elementAt(point) ?? document.documentElement;
  target = aimedAt(hit, controlAround(hit), targetAround(hit), true);
  const beside = reacts(hit) ? undefined : controlBeside(hit, point);
  return {
    ...describeAim(target, hit),
    point,
    ...(beside && { beside: callIt(beside) }),
    ...(hit.matches('iframe, frame') && { inFrame: intoFrame(hit as HTMLElement, point) }),
  };
}

function aimAt(element: Element, { point, coveredBy, isVeiled }: Spot): Aim {
  const hit = (point && elementAt(point)) ?? element;
  const control = controlAround(hit);
  target = aimedAt(element, control, control ?? targetAround(element), false);
  const layer = coveredBy && `${isVeiled ? 'an invisible part of ' : ''}${callLayer(coveredBy)}`;
  const cover = coveredBy && isBar(coveredBy) ? `${layer}, however far people scroll` : layer;
  const covers = coveredBy ? [coveredBy, ...coveredBy.querySelectorAll(DIALOG)] : [];
  const isBehindDialog = covers.some(each => each.matches(DIALOG) && each.checkVisibility());
  const isShutOff = isBehindDialog || (!point && isStowed(element));
  return {
    ...describeAim(target, hit),
    point,
    coveredBy: cover,
    ...(isShutOff && { isShutOff: true }),
  };
}

const DIALOG = 'dialog, [role=dialog], [role=alertdialog], [aria-modal=true]';

/** By then, the target has been scrolled as far away from it as the page lets anybody. */
const isBar = (layer: Element): boolean =>
  /fixed|sticky/.test(getComputedStyle(layer).position) && layer.clientHeight < innerHeight / 2;

/** A box without a name is told by what there is to use in it. */
function callLayer(layer: Element): string {
  const name = callIt(layer);
  const control = name.endsWith('"') ? undefined : [...elementsIn(layer)].find(isControl);
  return control ? `${name} with ${callIt(control)}` : name;
}

function describeAim({ element, control, subject }: Target, hit: Element): Aim {
  return {
    isGone: !element.isConnected,
    name: callIt(subject),
    clickedElement: describeElement(element),
    clickTarget: describeTarget(subject),
    looksDisabled: looksDisabled(subject),
    opaque: isOpaque(hit),
    opens: linkAround(hit),
    list: describeList(control),
    asksForFiles: subject.matches('input[type=file]:enabled'),
    framed: window !== window.top,
  };
}

function describeList(control: Element | null): NativeList | undefined {
  const select = control && closest(control, each => each instanceof HTMLSelectElement);
  // The options of a list that always shows are pressed like anything else.
  if (!(select instanceof HTMLSelectElement) || (control !== select && findSpot(control!).point))
    return undefined;
  return {
    value: [...select.selectedOptions].map(optionText).join(', '),
    options: [...select.options].map(optionText),
    ...(control instanceof HTMLOptionElement && { option: optionText(control) }),
  };
}

const reacts = (hit: Element): boolean =>
  isOpaque(hit) ||
  closest(hit, isTextField) !== null ||
  controlAround(hit) !== null ||
  customControlAround(hit) !== null;

/** Fingers and models miss small controls by a little. */
const NEAR = 16;

function controlBeside(hit: Element, { x, y }: Point): Element | undefined {
  const distanceTo = ({ left, top, right, bottom }: DOMRect) =>
    Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom));
  const near = [...elementsIn(hit.shadowRoot ?? hit)]
    .filter(element => isControl(element) && !element.matches(':disabled'))
    .map(element => ({ element, distance: Math.min(...visibleBoxes(element).map(distanceTo)) }))
    .filter(({ distance }) => distance <= NEAR)
    .sort((one, other) => one.distance - other.distance);
  return near.find(({ element }) => findSpot(element).point)?.element;
}

/** Aims at what shows around a target without a visible part. */
export function aimAround(): Aim | undefined {
  const shows = (each: Element) => visibleBoxes(each).length > 0 && !isStowed(each);
  const around = target && closest(target.element, shows);
  return around && around !== document.body && around !== document.documentElement
    ? aimAt(around, findSpot(around))
    : undefined;
}

const aimedAt = (element: Element, control: Element | null, subject: Element, isPoint: boolean): Target => ({
  ...{ element, control, subject, isPoint },
  place: placeOf(control ?? element),
});

const placeOf = (element: Element): string => {
  const { left, top, width, height } = element.getBoundingClientRect();
  return [left, top, width, height].map(Math.round).join();
};

/**
 * From now on, the page only learns of a press that hits what the aim has seen, or what has taken its place as soon as
 * the pointer came. Answers whether the press ends an input.
 */
export async function guardPress(): Promise<boolean> {
  if (!target) return false;
  if (!target.control) await after(0);
  const { element, control, isPoint, place } = target;
  const name = control && callIt(control);
  guardPressOn(control ?? element, hit => {
    const pressed = controlAround(hit);
    // Icons become others under the pointer. What has come in their place is what people mean.
    if (!(control ?? element).isConnected && placeOf(pressed ?? hit) === place) return true;
    if (!control) {
      const isPart = isWithin(hit, boxDrawnFor(element) ?? element) || isWithin(element, hit);
      const isBehind = isInFrameOf(element, hit) || isShapeOf(hit, element) || isOnPicture(hit, element);
      return !pressed && (isPoint || isPart || isBehind);
    }
    // A page may have put a new copy in the place of the control.
    return pressed === control || (!control.isConnected && !!pressed && callIt(pressed) === name);
  });
  return isWritingBeside(element);
}

/** The field with the focus may also stand in another frame. */
function isWritingBeside(element: Element): boolean {
  const field = focusedElement();
  if (!field) return !document.hasFocus();
  return (isTextField(field) && !isWithin(element, field)) || field instanceof HTMLIFrameElement;
}

/** For what the host does with the elements besides pressing them. */
export const aimedElement = (): Element | undefined => target?.element;
export const aimedSubject = (): Element | undefined => target?.subject;

/** What the browser itself shows while the pointer rests there. It is in no picture. */
export function tooltip(): string {
  const titleOf = (element: Element): string | null =>
    element instanceof SVGElement
      ? (element.querySelector(':scope > title')?.textContent ?? null)
      : element.getAttribute('title');
  const under = [...document.querySelectorAll(':hover')].at(-1) ?? target?.element;
  const holder = under && closest(under, each => titleOf(each) !== null);
  return (holder && titleOf(holder)?.trim()) ?? '';
}

/** A list that does not open has the focus all the same, so that a value can be written into it. */
export function focusAimedList(): void {
  const select = target && closest(target.element, each => each instanceof HTMLSelectElement);
  (select as HTMLElement | undefined)?.focus();
}
