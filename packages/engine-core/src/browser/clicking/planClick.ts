import type { Page } from 'playwright-core';
import type { ClickAffordance, ClickedElement, ClickTarget } from '../../contracts/browserService.ts';
import { isInteractiveClickTarget } from '../../evidence/loopBlockAttribution.ts';
import { clickAffordanceCaptureEnabled } from '../../ground/featureFlags.ts';
import { aimAt, type PageAim } from '../targets/aimAt.ts';
import type { ResolvedTarget } from '../targets/target.ts';
import { hasClickListener } from './clickListener.ts';

/** A click before it happens, with the record for those who judge it later. */
export interface PlannedClick {
  /** Where to press. */
  aim: PageAim;
  clickedElement: ClickedElement;
  clickTarget: ClickTarget;
  /** It is for something that people know to be clickable, whatever its page made of it. */
  isControl: boolean;
  /** Whether something can come of it that scripts see. Only then does it make sense to wait for it. */
  mayReact: boolean;
  /** It is for a point, and neither there nor near it is a control. */
  isBeyondControls: boolean;
}

export async function planClick(
  page: Page,
  target: ResolvedTarget,
  clickCount?: number,
): Promise<PlannedClick> {
  const aim = await aimAt(page, target, clickCount);
  const { clickedElement } = aim;
  const { affordance: seen, ...record } = aim.clickTarget;
  const isControl = isInteractiveClickTarget(record);
  // Asking the developer tools takes longer, and about a real control nobody needs to know.
  const affordance = isControl ? seen! : { ...seen!, directListener: await hasClickListener(aim.frame) };

  const isPoint = target.point !== undefined;
  const isDead = !isControl && !hasHandler(affordance);
  return {
    aim,
    clickedElement,
    clickTarget: clickAffordanceCaptureEnabled() ? { ...record, affordance } : record,
    isControl,
    mayReact: !record.disabled && !aim.opaque && (isPoint || !isDead || affordance.cursorPointer),
    isBeyondControls: isPoint && !isControl && aim.beside === undefined,
  };
}

const hasHandler = ({ inlineHandler, frameworkHandler, directListener }: ClickAffordance): boolean =>
  inlineHandler || frameworkHandler !== null || directListener === true;
