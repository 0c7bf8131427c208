import type { ElementHandle, Frame, Page } from 'playwright-core';
import type { Aim } from '../../inPage/clicking/aim.ts';
import { withLimit } from '../limits.ts';
import { askElement, askPage } from '../pageTools.ts';
import { elementFromPage } from './pageElements.ts';
import type { Point, ResolvedTarget } from './target.ts';

export interface PageAim extends Aim {
  /** The document that the target belongs to. */
  frame: Page | Frame;
  /** From the top left corner of the page's viewport, whatever frames lie between. */
  point?: Point;
}

/** How long something may lie over a target before the model hears of it. */
const COVER_PATIENCE_MS = 1000;
/** How long a hidden target may take to show once the pointer is near. */
const SHOW_PATIENCE_MS = 300;
const MOVE_LIMIT_MS = 5000;

/** Brings a target into reach, and says where to press and what the press will hit. Without a click, something is dropped there. */
export async function aimAt(page: Page, target: ResolvedTarget, clickCount = 1): Promise<PageAim> {
  if (target.point) return aimAtPoint(page, target.point);
  const element = target.element!;
  const aim = await aimAtElement(page, element, 0, clickCount);
  if (aim.coveredBy === undefined) {
    const isHidden = !aim.point && !aim.isGone && !aim.list;
    return (isHidden && (await showByHovering(page, element, aim))) || aim;
  }
  // It may be a menu or a hint that is only open because the pointer rests where the last action left it.
  await movePointer(page, { x: -1, y: -1 });
  return aimAtElement(page, element, COVER_PATIENCE_MS, clickCount);
}

/** The buttons of a row or a card often only show while the pointer is over it, and the entries of a menu as well. */
async function showByHovering(
  page: Page,
  element: ElementHandle,
  { frame }: PageAim,
): Promise<PageAim | undefined> {
  const around = await askPage(frame, 'aimAround');
  const { point } = around ? await placeInPage(around, frame) : {};
  if (!point) return undefined;
  await movePointer(page, point);
  return aimAtElement(page, element, SHOW_PATIENCE_MS);
}

/** A page that is busy takes notice late or never. */
export const movePointer = (page: Page, { x, y }: Point): Promise<void> =>
  withLimit('move the pointer', MOVE_LIMIT_MS, page.mouse.move(x, y));

/** As the page is, even if the pointer holds something at this moment. */
export async function aimAtElement(
  page: Page,
  element: ElementHandle,
  patience = 0,
  clickCount = 1,
): Promise<PageAim> {
  const aim = await askElement(element, 'aimAtElement', patience, clickCount);
  const frame = aim.framed ? ((await element.ownerFrame()) ?? page) : page;
  return placeInPage(aim, frame);
}

/** Follows the point into the frames that lie there. */
async function aimAtPoint(page: Page, point: Point): Promise<PageAim> {
  let frame: Page | Frame = page;
  let aim = await askPage(page, 'aimAtPoint', point);
  while (aim.inFrame) {
    const inner: Frame | null | undefined = await (
      await elementFromPage(frame, 'aimedElement')
    )?.contentFrame();
    if (!inner) break;
    frame = inner;
    aim = await askPage(frame, 'aimAtPoint', aim.inFrame);
  }
  return { ...aim, frame, point };
}

async function placeInPage(aim: Aim, frame: Page | Frame): Promise<PageAim> {
  let { point, coveredBy } = aim;
  for (const each of framesFrom(frame)) {
    if (!point) break;
    const place = await askElement(await each.frameElement(), 'outOfFrame', point);
    coveredBy = place.coveredBy;
    point = coveredBy === undefined ? place.point : undefined;
  }
  return { ...aim, frame, point, coveredBy };
}

/** The frames that lie between a document and the page, the innermost first. */
function framesFrom(document: Page | Frame): Frame[] {
  const frames: Frame[] = [];
  let frame: Frame | null = 'parentFrame' in document ? document : null;
  for (; frame?.parentFrame(); frame = frame.parentFrame()) frames.push(frame);
  return frames;
}
