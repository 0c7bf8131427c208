import type { ElementHandle } from 'playwright-core';
import type { ActionCall } from '../actions/action.ts';
import { lookAgain } from '../capture/captureState.ts';
import { referenceIn } from '../capture/references.ts';
import { askElement, askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { findByLabel, shorten } from './findByLabel.ts';
import { findByReference } from './findByReference.ts';
import type { Point, ResolvedTarget } from './target.ts';

/** Finds what the model means: by label, else by reference, else by point. Throws for a point that is none. */
export async function resolveTarget(
  { session, action, args }: ActionCall,
  purpose: 'click' | 'typing',
): Promise<ResolvedTarget> {
  const {
    ref: written,
    x,
    y,
    ...names
  } = args as { label?: unknown; ref?: unknown; x?: unknown; y?: unknown };
  // The days of a calendar and the pages of a list are numbers, and some models write them as such.
  const label = typeof names.label === 'number' ? String(names.label) : names.label;
  const { outlines } = session.view;
  const known = isText(written) ? (referenceIn(written) ?? shorten(written)) : undefined;
  const { ref, element } = known ? await findKnown(session, known) : {};
  const moved = known && explainMove(session, known, ref);
  if (moved) return { unresolved: { error: moved } };
  if (isText(label)) {
    const found = await findByLabel(session, label, purpose, { ref, point: await pointAt(session, x, y) });
    // Whoever names a row as well does not mean what is called so in another one.
    const hasGone = found.element && known && !element && outlines.hasKnown(known);
    return hasGone ? explainLoss(session, known) : found;
  }
  if (known) return element ? { element } : explainLoss(session, known);
  const point = await pointAt(session, x, y);
  if (point) return { point };
  throw new Error(
    `Invalid coordinates for ${action}: x and y must be numbers from 0 to 1000. A label or a ref will do instead.`,
  );
}

/** Pages go on while an agent thinks: they draw things anew, or write another record into the same row. */
async function findKnown(
  session: BrowserSession,
  known: string,
): Promise<{ ref: string; element?: ElementHandle }> {
  const element = await findByReference(session, known);
  if (element && !(await askElement(element, 'hasChangedSinceGlance'))) return { ref: known, element };
  await lookAgain(session);
  for (const ref of [known, session.view.outlines.successorOf(known)]) {
    const found = ref && (await findByReference(session, ref));
    if (found) return { ref, element: found };
  }
  return { ref: known };
}

function explainMove({ view }: BrowserSession, ref: string, refNow?: string): string | undefined {
  const place = view.outlines.otherPlaceOf(ref, refNow);
  if (!place) return undefined;
  const [was, is] = [place.was, place.is].map(shorten);
  const change =
    was === is ? 'cannot be told from others like it' : `was beside "${was}" and is beside "${is}"`;
  return `Ref ${ref} ${change} since you have read it, so nothing was done.`;
}

function explainLoss({ page, view }: BrowserSession, ref: string): ResolvedTarget {
  const { outlines } = view;
  const failWith = (error: string) => ({ unresolved: { error } });
  if (outlines.isBehind(ref, page))
    return failWith(
      `Ref ${ref} cannot be reached, so nothing was done: it is disabled, or lies behind what has opened over the page.`,
    );
  const instead = outlines.insteadOf(ref);
  if (instead) return failWith(`Ref ${ref} is gone, so nothing was done. In its place is ${instead}.`);
  const alike = outlines.likeIt(ref);
  if (alike) {
    const others = alike.length > 0 ? ` Of its kind there are now: ${alike.join('; ')}.` : '';
    return failWith(`Ref ${ref} is gone, so nothing was done.${others}`);
  }
  outlines.startAnew();
  return failWith(
    `Ref ${ref} is not on the current page. The page snapshot of this result lists all refs that are.`,
  );
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

const isOnScale = (value: unknown): value is number =>
  typeof value === 'number' && value >= 0 && value <= 1000;

/** Models count from 0 to 1000 across the window in both directions. 1000 is its last pixel. */
async function pointAt(session: BrowserSession, x: unknown, y: unknown): Promise<Point | undefined> {
  if (!isOnScale(x) || !isOnScale(y)) return undefined;
  const { width, height } = session.page.viewportSize() ?? (await askPage(session.page, 'windowSize'));
  return { x: Math.min((x / 1000) * width, width - 1), y: Math.min((y / 1000) * height, height - 1) };
}
