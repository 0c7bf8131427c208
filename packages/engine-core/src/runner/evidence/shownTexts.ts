// Whether the pages of a step show a text, in whatever notation. That none of them does was recorded, whatever anybody says.
import type { PlanCriterion } from '@zorvanta/shared-types';
import { extractStateFromAriaSnapshot } from '../../grading/screens/outlineFacts.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { namesSameCountry, pinOf } from '../../plans/pinnedValues.ts';
import { addressesOn } from '../../plans/planAddresses.ts';
import { pinPresentInPage } from '../../reading/citations.ts';
import { readOutline } from '../../reading/outline.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { isReadable } from './outlines.ts';
import { wasToldFor } from './toldTexts.ts';

/** Undefined when the check pins no value, or nobody can tell. */
export function showsPin(run: PlanRun, step: StepFacts, criterion: PlanCriterion): boolean | undefined {
  const value = pinOf(criterion, run.tokenValues);
  if (!value || killSwitchDisabled('PIN_PAGE_GROUNDING')) return undefined;
  const { _fetchedEmailTexts: mails } = run.runtime.emailState;
  const isShown =
    isPinOnPages(step, value, criterion) ||
    wasToldFor(run, step, value) ||
    mails.some(mail => pinPresentInPage(mail, value));
  return isShown || (step.looks.some(isReadable) ? false : undefined);
}

/** In whatever notation. */
export const isPinOnPages = ({ looks }: StepFacts, value: string, criterion: PlanCriterion): boolean =>
  looks.some(look => shows(look, value) || showsAlike(look, value, criterion));

export const isOnPages = ({ looks }: StepFacts, text: string): boolean =>
  looks.some(look => shows(look, text));

/** Also as an address, as the state of a control, and as what an empty field asks for. */
function shows(look: Look, text: string): boolean {
  const wanted = text.trim();
  if (/[/?=#]|\.\p{L}/u.test(wanted) && !/\s/.test(wanted)) {
    if (addressesOn(look).some(address => isPartOf(address, wanted))) return true;
    // "Go to checkout" is no "/checkout".
    if (wanted.startsWith('/')) return readOutline(look.outline).some(node => node.text.includes(wanted));
  }
  return (
    pinPresentInPage(look.outline, wanted) ||
    look.outline.includes(` [${wanted.toLowerCase()}]`) ||
    look.outline.includes(`/placeholder: ${wanted}`)
  );
}

/** As a whole part of it: "/cart" is not in "https://shop.test/cart-help". */
function isPartOf(address: string, text: string): boolean {
  const part = text.replace(/\/$/, '');
  const start = address.indexOf(part);
  const [before, behind] = [address[start - 1] ?? '/', address[start + part.length] ?? '/'];
  return start >= 0 && (part.startsWith('/') || '/.?&#='.includes(before)) && '/?&#=:'.includes(behind);
}

/** "Germany" for "DE", and four results for a "4" that stands nowhere. */
function showsAlike({ outline }: Look, value: string, criterion: PlanCriterion): boolean {
  const isCounted =
    /^\d{1,3}$/.test(value) &&
    Object.values(extractStateFromAriaSnapshot(outline).counts).includes(Number(value));
  return (
    isCounted ||
    readOutline(outline).some(({ text }) => text !== '' && namesSameCountry(text, value, criterion))
  );
}
