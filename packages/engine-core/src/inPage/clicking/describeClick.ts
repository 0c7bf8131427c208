import type { ClickedElement, ClickTarget } from '../../contracts/browserService.ts';
import {
  controlAround,
  customControlAround,
  frameworkHandlerOf,
  hasInlineHandler,
  isControl,
  linkAround,
  showsHand,
} from '../elements/controls.ts';
import { accessibleNameOf, fieldNameOf, namesOf, textOf } from '../elements/names.ts';
import { closest } from '../elements/tree.ts';

export const describeElement = (element: Element): ClickedElement => ({
  tag: element.localName,
  text: textOf(element, { length: 80 }),
  role: element.getAttribute('role') ?? '',
});

/** The page must not end the quotation and go on by itself. */
export const quotable = (text: string): string => text.replace(/["“”„]/g, "'").trim();

/** For sentences about an element: `button "Save"`. */
export function callIt(element: Element): string {
  const name = quotable(accessibleNameOf(element).slice(0, 60));
  const [role] = /^[a-z]+/i.exec(element.getAttribute('role') ?? '') ?? [];
  const kind = role || (element.localName === 'a' ? 'link' : element.localName);
  return `${kind}${name && ` "${name}"`}`;
}

export const targetAround = (element: Element): Element =>
  controlAround(element) ?? customControlAround(element) ?? element;

/** Everything about a click's control that tells later whether the page or the agent is to blame for a dead click. */
export function describeTarget(target: Element): ClickTarget {
  const nativeDisabled = target.matches(':disabled');
  const ariaDisabled = closest(target, each => each.ariaDisabled === 'true') !== null;
  const inert = closest(target, each => each instanceof HTMLElement && each.inert) !== null;
  const reason =
    (nativeDisabled && 'native-disabled') ||
    (ariaDisabled && 'aria-disabled') ||
    (inert && 'inert') ||
    undefined;
  const href = target.localName === 'a' ? linkAround(target) : undefined;
  const form = formAround(target);
  const unmetRequiredFields = unmetFieldsOf(form);
  // The browser shows its message only next to a field that people see. Without one the control is simply dead.
  const isHeldBack =
    form !== null &&
    reason === undefined &&
    asksForValidForm(target, form) &&
    unmetRequiredFields.some(({ isHidden }) => !isHidden);
  return {
    ...describeElement(target),
    accessibleName: nameOfTarget(target),
    disabled: reason !== undefined,
    nativeDisabled,
    ariaDisabled,
    inert,
    ...(reason && { disabledReason: reason }),
    ...(href && { href }),
    affordance: {
      inlineHandler: hasInlineHandler(target),
      frameworkHandler: frameworkHandlerOf(target),
      directListener: null,
      cursorPointer: showsHand(target),
    },
    ...(unmetRequiredFields.length > 0 && {
      form: { unmetRequiredFields, ...(isHeldBack && { isHeldBack }) },
    }),
  };
}

/** A plain part of the page is not called by the controls that it holds, nor a drawing by its captions. */
const nameOfTarget = (target: Element): string =>
  isControl(target) || !target.querySelector('a, button, input, select, textarea, [role], text')
    ? accessibleNameOf(target)
    : (namesOf(target)[0] ?? '');

type UnmetField = NonNullable<ClickTarget['form']>['unmetRequiredFields'][number];

const formAround = (target: Element): HTMLFormElement | null =>
  (closest(target, each => each.localName === 'form') as HTMLFormElement | null) ??
  (target as Partial<HTMLButtonElement>).form ??
  null;

/** Whether the browser itself checks the fields before it sends the form for this control. */
const asksForValidForm = (target: Element, form: HTMLFormElement): boolean =>
  sendsForm(target) && !(target as HTMLInputElement).formNoValidate && !form.noValidate;

const sendsForm = (target: Element): boolean =>
  ['submit', 'image'].includes((target as Partial<HTMLInputElement>).type ?? '');

/** Also those that need not be filled in, but hold what the browser does not let pass. */
const UNMET = 'input:enabled:invalid, select:enabled:invalid, textarea:enabled:invalid';

function unmetFieldsOf(form: HTMLFormElement | null): UnmetField[] {
  const unmet = new Map<string | Element, HTMLInputElement>();
  for (const field of form?.querySelectorAll<HTMLInputElement>(UNMET) ?? []) {
    // One choice among radio buttons is one missing answer.
    const key = field.type === 'radio' ? field.name : field;
    if (!unmet.has(key)) unmet.set(key, field);
  }
  return [...unmet.values()].map(field => ({
    label: fieldNameOf(field),
    name: field.name,
    type: field.type,
    reason: field.validationMessage,
    ...(!field.checkVisibility({ visibilityProperty: true }) && { isHidden: true }),
  }));
}
