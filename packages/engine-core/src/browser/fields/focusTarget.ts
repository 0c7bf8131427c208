import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'playwright-core';
import { explainObstacle } from '../clicking/click.ts';
import { press } from '../clicking/press.ts';
import { inOneLine } from '../guards/quote.ts';
import { TimeLimitError } from '../limits.ts';
import { askElement, askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { aimAt, type PageAim } from '../targets/aimAt.ts';
import { elementFromPage } from '../targets/pageElements.ts';
import type { Point } from '../targets/target.ts';
import { type FocusedField, findFocusedField } from './focusedField.ts';

type Target = { element: ElementHandle; point?: undefined } | { point: Point; element?: undefined };

export interface FocusOutcome {
  /** Absent for a drawn surface that takes the keys without having the focus. */
  field?: FocusedField;
  /** Not the whole text of the editor is meant. */
  isPart?: boolean;
  /** A cell that a double click has opened. What is typed there has yet to be entered. */
  isOpenCell?: boolean;
  /** Why nothing can be typed here. */
  refused?: string;
}

let approaches = 0;

/** Brings the focus to what the model means, and says which field got it: not always the one that was clicked. */
export async function focusTarget(session: BrowserSession, target: Target): Promise<FocusOutcome> {
  try {
    return await bringFocus(session, target);
  } catch (error) {
    if (!(error instanceof TimeLimitError)) throw error;
    return { refused: 'The page does not answer, so nothing was typed.' };
  }
}

async function bringFocus(session: BrowserSession, target: Target): Promise<FocusOutcome> {
  const { page } = session;
  const aimed = target.point && (await aimAt(page, target));
  const element = target.element ?? (await elementFromPage(aimed!.frame, 'aimedElement'));
  if (!element) return { refused: 'What was there has left the page.' };
  approaches += 1;
  const approach = approaches;
  const { hasFocus, refused, isCanvas, isTextField, isPart, isCell } = await askElement(
    element,
    'approachField',
    aimed !== undefined,
    approach,
  );
  if (refused) return { refused: `This is no text field but of the type "${refused}".` };

  const { obstacle = '', refused: behind } = hasFocus ? {} : await clickInto(page, target, element, aimed);
  if (behind) return { refused: behind };
  let field = await takingField(page, isCanvas);
  const isOther = () => field && field.approach !== approach && !field.servesCanvas;
  if (isTextField && isOther()) {
    // A chat that opens by itself takes the focus once, and people just click again.
    await askElement(element, 'focusField');
    field = await takingField(page, isCanvas);
  }
  const isOpenCell = !field && isCell && !obstacle && (await openCell(page, target));
  if (isOpenCell) field = await takingField(page, false);
  if (!field && !isCanvas)
    return {
      refused: `Nothing here takes text: no field got the focus.${obstacle} If it has opened a list, click an option.`,
    };
  if (field && isOther())
    return {
      refused: `The click left the focus in "${inOneLine(field.name)}", which is another field. Nothing was typed.`,
    };
  if (obstacle) session.note(`The field got the focus without a click.${obstacle}`);
  const isDrawn = !aimed && field?.takes === 'keys' && field.selectsOwnText && !field.servesCanvas;
  const isLine = isDrawn && (await askElement(element, 'isOneOfLines'));
  return { field, isPart: isPart || isLine, isOpenCell };
}

/** As people do where a click has only selected the cell. */
async function openCell(page: Page, target: Target): Promise<boolean> {
  const aim = await aimAt(page, target);
  if (!aim.point) return false;
  await askPage(aim.frame, 'guardPress');
  const { missed } = await press(page, aim, { clickCount: 2 });
  return !missed;
}

/** A field that moves gets this many chances to hold still. */
const MOST_CLICKS = 2;

/**
 * Answers what kept the click away, if anything did. Then the field gets the focus without it: apps lay things of their
 * own over fields. Behind a dialog or in a closed drawer, nobody could type.
 */
async function clickInto(
  page: Page,
  target: Target,
  element: ElementHandle,
  aimed: PageAim | undefined,
): Promise<{ obstacle?: string; refused?: string }> {
  let aim = aimed ?? (await aimAt(page, target));
  for (let clicks = 1; aim.point; clicks += 1) {
    const isHeld = await askPage(aim.frame, 'guardPress');
    const { missed } = await press(page, aim, { isHeld });
    if (!missed) return {};
    if (clicks === MOST_CLICKS) break;
    aim = await aimAt(page, target);
  }
  if (aim.isShutOff) return { refused: explainObstacle(aim) };
  await askElement(element, 'focusField');
  return aim.coveredBy ? { obstacle: ` It lies under ${aim.coveredBy}.` } : {};
}

/** Some pages put the real field into place only after the click. */
const FIELD_APPEARS_MS = 300;

async function takingField(page: Page, isCanvas: boolean): Promise<FocusedField | undefined> {
  const end = performance.now() + FIELD_APPEARS_MS;
  for (;;) {
    const field = await findFocusedField(page);
    if (field && field.takes !== 'nothing') return field;
    if (isCanvas || performance.now() > end) return undefined;
    await pause(30);
  }
}
