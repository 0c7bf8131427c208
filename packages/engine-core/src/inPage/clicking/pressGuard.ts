import { now } from '../changes/time.ts';
import { isTextField } from '../elements/names.ts';
import { closest } from '../elements/tree.ts';

const PRESS_EVENTS = [
  'pointerdown',
  'mousedown',
  'pointerup',
  'mouseup',
  'click',
  'auxclick',
  'dblclick',
  'contextmenu',
];

export interface PressReport {
  /** Something else came under the pointer, so the page never learned of the press. */
  missed: boolean;
  /** The control shows the press by itself: ticked, moved, or with the focus for typing. */
  controlChanged: boolean;
  /** The page keeps the browser from following the link. */
  isPrevented: boolean;
  /** The page moved it as the button went down, and it came up beside it: nothing was clicked, as for anybody. */
  slippedAway: boolean;
}

let guard: PressGuard | undefined;
let latest: PressGuard | undefined;

const judge = (event: Event): void => guard?.judge(event);

/** Has no effect for listeners that are there already, and they keep their place before those of the page. */
function listen(): void {
  for (const type of PRESS_EVENTS) addEventListener(type, judge, { capture: true });
}
listen();

/**
 * Pages move while the pointer is on its way, and a press on the wrong control may delete something. So the page only
 * learns of a press that arrives where it was meant to.
 */
class PressGuard {
  readonly control: Element;
  /** Those that were there before the press. */
  readonly fileInputs = [...document.querySelectorAll('input[type=file]')];
  private readonly accepts: (hit: Element) => boolean;
  private readonly stateBefore: string;
  private accepted: boolean | undefined;
  private click: Event | undefined;
  private isBeside = false;
  /** Should the host never come back, then later presses are none of this guard's business. */
  private readonly end = now() + 5000;

  constructor(control: Element, accepts: (hit: Element) => boolean) {
    this.control = control;
    this.accepts = accepts;
    this.stateBefore = stateOf(control);
  }

  judge(event: Event): void {
    const [hit] = event.composedPath();
    if (!event.isTrusted || event.timeStamp > this.end || !(hit instanceof Element)) return;
    // What follows the first event belongs to the same press, wherever the page has moved meanwhile.
    this.accepted ??= this.accepts(hit);
    if (event.type === 'click') this.click = event;
    if (event.type === 'click')
      this.isBeside = !this.accepts(hit) && isBeyond(this.control, event as MouseEvent);
    if (this.accepted) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  report(): PressReport {
    return {
      missed: this.accepted === false,
      controlChanged: stateOf(this.control) !== this.stateBefore,
      isPrevented: this.click?.defaultPrevented === true,
      slippedAway: this.accepted === true && this.isBeside,
    };
  }
}

export function guardPressOn(control: Element, accepts: (hit: Element) => boolean): void {
  // A page that writes itself anew loses all its listeners.
  listen();
  guard = new PressGuard(control, accepts);
  latest = guard;
  removeEventListener('contextmenu', keepMenuClosed);
  addEventListener('contextmenu', keepMenuClosed);
}

/** The browser's own menu would hold up everything after it. As the last listener, it lets the page go first. */
const keepMenuClosed = (event: Event): void => event.preventDefault();

/** Another one for every press. Nothing when this document has not been pressed. */
export const latestPress = (): Pick<PressGuard, 'control' | 'fileInputs'> | undefined => latest;

/** Nothing when this document has not been pressed. */
export function finishPress(): PressReport | undefined {
  const report = guard?.report();
  guard = undefined;
  return report;
}

/** What is gone has often been meant to go. */
function isBeyond(control: Element, { clientX, clientY }: MouseEvent): boolean {
  const { left, top, right, bottom } = control.getBoundingClientRect();
  const isOver = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
  return control.checkVisibility() && !isOver;
}

/** What a press changes without a change of the document. It is compared here and never leaves the page. */
function stateOf(control: Element): string {
  const { checked, selected, value } = control as Partial<HTMLInputElement & HTMLOptionElement>;
  const field = closest(control, isTextField);
  return JSON.stringify([checked, selected, value, field?.matches(':focus')]);
}
