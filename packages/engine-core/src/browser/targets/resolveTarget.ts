import type { ElementHandle, Frame, Page } from 'playwright-core';
import type { ActionCall } from '../actions/action.ts';
import { referenceIn } from '../capture/references.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { findByLabel, shorten } from './findByLabel.ts';
import { findByReference } from './findByReference.ts';
import type { Point, ResolvedTarget } from './target.ts';

/** Finds what the model means: by label, else by reference, else by point. Throws for a point that is none. */
export async function resolveTarget(
  { session, action, args }: ActionCall,
  purpose: 'click' | 'typing',
): Promise<ResolvedTarget> {
  const { ref, x, y, ...names } = args as { label?: unknown; ref?: unknown; x?: unknown; y?: unknown };
  // The days of a calendar and the pages of a list are numbers, and some models write them as such.
  const label = typeof names.label === 'number' ? String(names.label) : names.label;
  const moved = isText(ref) && explainMove(session, ref);
  if (moved) return { unresolved: { error: moved } };
  const element = isText(ref) ? await findByReference(session, ref) : undefined;
  if (isText(label)) {
    const hints = { ref: isText(ref) ? ref : undefined, point: await pointAt(session, x, y) };
    const found = await findByLabel(session, label, purpose, hints);
    // Whoever names a row as well does not mean what is called so in another one.
    const hasGone = isText(ref) && !element && session.view.outlines.hasKnown(referenceIn(ref) ?? '');
    const lost = found.element && hasGone ? await findWithoutReference(session, ref) : undefined;
    return lost?.unresolved ? lost : found;
  }
  if (isText(ref)) return element ? { element } : findWithoutReference(session, ref);
  const point = await pointAt(session, x, y);
  if (point) return { point };
  throw new Error(
    `Invalid coordinates for ${action}: x and y must be numbers from 0 to 1000. A label or a ref will do instead.`,
  );
}

function explainMove({ view }: BrowserSession, written: string): string | undefined {
  const ref = referenceIn(written);
  const place = ref && view.outlines.otherPlaceOf(ref);
  if (!place) return undefined;
  const [was, is] = [place.was, place.is].map(shorten);
  const change =
    was === is ? 'cannot be told from others like it' : `was beside "${was}" and is beside "${is}"`;
  return `Ref ${ref} ${change} since the actions before it in this answer, so nothing was done.`;
}

async function findWithoutReference(session: BrowserSession, written: string): Promise<ResolvedTarget> {
  const { page, view } = session;
  const ref = referenceIn(written) ?? shorten(written);
  const failWith = (error: string) => ({ unresolved: { error } });
  if (view.outlines.isBehind(ref, page))
    return failWith(
      `Ref ${ref} lies behind what has opened over the page, so nothing was done. Close that first.`,
    );
  // Where the outline was read since, what is the same has kept its reference.
  const element = view.outlines.isInLast(ref) ? await findSuccessor(session, ref) : undefined;
  if (element) return { element };
  const instead = view.outlines.insteadOf(ref);
  if (instead) return failWith(`Ref ${ref} is gone, so nothing was done. In its place is ${instead}.`);
  const alike = view.outlines.likeIt(ref);
  if (alike) {
    const others = alike.length > 0 ? ` Of its kind there are now: ${alike.join('; ')}.` : '';
    return failWith(`Ref ${ref} is gone, so nothing was done.${others}`);
  }
  view.outlines.startAnew();
  return failWith(
    `Ref ${ref} is not on the current page. The page snapshot of this result lists all refs that are.`,
  );
}

/** Apps draw their controls anew, and the one that has taken the place of another is still what the agent means. */
async function findSuccessor(
  { page, view }: BrowserSession,
  ref: string,
): Promise<ElementHandle | undefined> {
  const thing = view.outlines.thingCalled(ref);
  if (!thing) return undefined;
  const role = thing.role as Parameters<Page['getByRole']>[0];
  const findIn = (frame: Frame) =>
    thing.isText
      ? frame.getByText(thing.name, { exact: true }).filter({ visible: true })
      : frame.getByRole(role, { name: thing.name, exact: true });
  const found = await Promise.all(
    page.frames().map(frame => {
      const search = findIn(frame).elementHandles();
      return withLimit('find a redrawn control', FRAME_LIMIT_MS, search).catch(() => []);
    }),
  );
  const [successor, another] = found.flat();
  return another ? undefined : successor;
}
const FRAME_LIMIT_MS = 1000;

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

const isOnScale = (value: unknown): value is number =>
  typeof value === 'number' && value >= 0 && value <= 1000;

/** Models count from 0 to 1000 across the window in both directions. 1000 is its last pixel. */
async function pointAt(session: BrowserSession, x: unknown, y: unknown): Promise<Point | undefined> {
  if (!isOnScale(x) || !isOnScale(y)) return undefined;
  const { width, height } = session.page.viewportSize() ?? (await askPage(session.page, 'windowSize'));
  return { x: Math.min((x / 1000) * width, width - 1), y: Math.min((y / 1000) * height, height - 1) };
}
