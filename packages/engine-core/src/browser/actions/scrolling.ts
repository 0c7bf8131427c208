/*
 * Scrolls a page and reports when nothing moved. Scrolling the document and going to its end ask
 * the page first, and both fall back to the mouse wheel over the middle of the window when the
 * page says that nothing scrolls. Scrolling at a place goes straight to the wheel, once a label,
 * ref or pair of coordinates has become a point. The wheel route prepares the documents under the
 * point before it turns and asks them afterwards; silence gives the session a note, not an error.
 */
import type { Frame, Page } from 'playwright-core';
import type { ScrollDirection } from '../../inPage/scrollTools.ts';
import { watchForEffect } from '../activity/settle.ts';
import { showsPdf } from '../capture/pdf.ts';
import { explainObstacle } from '../clicking/click.ts';
import { withLimit } from '../limits.ts';
import { waitUntilFilled } from '../navigation/filling.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { aimAt } from '../targets/aimAt.ts';
import { resolveTarget } from '../targets/resolveTarget.ts';
import type { Point } from '../targets/target.ts';
import type { ActionHandlers, ActionOutcome } from './action.ts';

/**
 * The keys double as the list of accepted directions, which isDirection checks against.
 */
const WAYS: Record<ScrollDirection, { x: number; y: number }> = {
  up: { x: 0, y: -1 },
  down: { x: 0, y: 1 },
  left: { x: -1, y: 0 },
  right: { x: 1, y: 0 },
};
const WRONG_DIRECTION: ActionOutcome = {
  metadata: { error: 'The direction must be "up", "down", "left" or "right".' },
};

const WHEEL_LIMIT_MS = 5000;
const USUAL_MAGNITUDE = 500;
const ONE_VIEW = 800;
/**
 * Bounds the rounds of scroll_to_bottom and sizes its one turn of the wheel: 10 * 800 is 8000
 * thousandths, or eight window heights.
 */
const MOST_TURNS = 10;
const REACTION_MS = 300;

export const scrollingActions: ActionHandlers<'scroll_document' | 'scroll_to_bottom' | 'scroll_at'> = {
  async scroll_document({ session, args: { direction } }) {
    if (!isDirection(direction)) return WRONG_DIRECTION;
    // The watch starts before the scroll, so that whatever the scroll sets off falls within it.
    const watch = await watchForEffect(session);
    const outcome = await askPage(session.page, 'scrollPage', direction);
    // The whole application may stand in a frame, or follow the wheel in its own way.
    if (outcome === 'nothing scrolls')
      return turnWheel(session, await middleOf(session), direction, ONE_VIEW);
    if (outcome === 'at the end') session.note(endReached(direction));
    await watch.settle({ expectsEffect: false });
    return {};
  },

  async scroll_to_bottom({ session }) {
    for (let turn = 1; turn <= MOST_TURNS; turn += 1) {
      const end = await reachEnd(session);
      if (end === 'nothing scrolls')
        return turnWheel(session, await middleOf(session), 'down', MOST_TURNS * ONE_VIEW);
      if (end === 'final') return {};
    }
    return { metadata: { note: `The page grew each of the ${MOST_TURNS} times that its end was reached.` } };
  },

  async scroll_at(call) {
    const { session, args } = call;
    const { direction, magnitude } = args;
    if (!isDirection(direction)) return WRONG_DIRECTION;
    // Compared with undefined and null instead of tested for truth, because 0 is a valid
    // coordinate.
    const isAimed = [args.label, args.ref, args.x, args.y].some(
      given => given !== undefined && given !== null,
    );
    const target = isAimed ? await resolveTarget(call, 'click') : undefined;
    if (target?.unresolved) return { metadata: target.unresolved };
    const aim = target && (await aimAt(session.page, target));
    if (aim && !aim.point) return { metadata: { error: explainObstacle(aim) } };
    const point = aim?.point ?? (await middleOf(session));
    // Zero, negative numbers, NaN and values that are no numbers all become 500, half a window.
    const given = typeof magnitude === 'number' && magnitude > 0 ? magnitude : USUAL_MAGNITUDE;
    return turnWheel(session, point, direction, given);
  },
};

/**
 * Own keys only: with a plain "in" check, an inherited name such as "toString" would pass as a
 * direction.
 */
const isDirection = (value: unknown): value is ScrollDirection =>
  typeof value === 'string' && Object.hasOwn(WAYS, value);

const endReached = (direction: ScrollDirection): string =>
  `Nothing scrolled ${direction}: the end is reached, or nothing there scrolls that way.`;

/** Lists that load on when one comes to their end have more than one. */
async function reachEnd(session: BrowserSession): Promise<'final' | 'more came' | 'nothing scrolls'> {
  const { activity, page } = session;
  // Taken before the scroll, because the page may ask for more while the scroll is still being
  // answered.
  const signs = activity.watchInput();
  const length = await askPage(page, 'scrollPageToEnd');
  if (length === 0) return 'nothing scrolls';
  // Pages ask for more as soon as they notice, or they do not.
  if (!signs.hasReacted) await withLimit('request for more', REACTION_MS, signs.next).catch(() => {});
  await waitUntilFilled(page, signs);
  // The length from before the wait is the measure: only a longer page counts as "more came", and
  // an equal or shorter one ends the loop in scroll_to_bottom.
  return (await askPage(page, 'pageLength')) > length ? 'more came' : 'final';
}

async function middleOf({ page }: BrowserSession): Promise<Point> {
  const { width, height } = await askPage(page, 'windowSize');
  return { x: width / 2, y: height / 2 };
}

/** Turns the wheel as a person would: over the place itself. The magnitude counts thousandths of the window. */
async function turnWheel(
  session: BrowserSession,
  point: Point,
  direction: ScrollDirection,
  magnitude: number,
): Promise<ActionOutcome> {
  const { page } = session;
  const [{ width, height }, { frame }] = await Promise.all([
    askPage(page, 'windowSize'),
    aimAt(page, { point }),
  ]);
  const way = WAYS[direction];
  const documents = documentsAround(frame);
  // The wheel acts where the pointer is, so the pointer has to arrive first.
  await withLimit('pointer', WHEEL_LIMIT_MS, page.mouse.move(point.x, point.y));
  // Every document must be listening before the wheel turns. The answers keep the order of the
  // documents, which the index below relies on.
  const [watch, ...answers] = await Promise.all([
    watchForEffect(session),
    ...documents.map(document => askPage(document, 'expectWheel')),
  ]);
  // In a window of 1200 by 800, "down" with a magnitude of 500 gives 0 across and 1 * 500 * 800 /
  // 1000 = 400 pixels down.
  const turn = page.mouse.wheel((way.x * magnitude * width) / 1000, (way.y * magnitude * height) / 1000);
  await withLimit('wheel', WHEEL_LIMIT_MS, turn);

  // One document that answers is enough. A refusal or a failed question counts as no answer, and
  // only when all of them fail does this become false.
  const hasAnswered = await Promise.any(
    documents.map(async (document, index) => {
      if (!(await askPage(document, 'answersWheel', answers[index]!))) throw new Error('No answer');
      return true;
    }),
  ).catch(() => false);
  await watch.settle({ expectsEffect: false });
  // The viewer of a PDF scrolls, and tells nobody.
  if (!hasAnswered && !(await showsPdf(page))) session.note(endReached(direction));
  return {};
}

/** A frame that has reached its end passes the wheel on to the document around it. */
function documentsAround(document: Page | Frame): (Page | Frame)[] {
  // A Page has no parentFrame and a main frame has a null one, so the recursion ends at either.
  // The innermost document comes first.
  const outer = 'parentFrame' in document ? document.parentFrame() : null;
  return outer ? [document, ...documentsAround(outer)] : [document];
}
