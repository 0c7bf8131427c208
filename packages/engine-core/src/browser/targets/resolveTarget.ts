import type { ActionCall } from '../actions/action.ts';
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
  if (isText(label)) {
    const hints = { ref: isText(ref) ? ref : undefined, point: await pointAt(session, x, y) };
    return findByLabel(session, label, purpose, hints);
  }
  if (isText(ref)) {
    const element = await findByReference(session.page, ref);
    if (element) return { element };
    session.view.outlines.startAnew();
    const error = `Ref ${shorten(ref)} is not on the current page. The page snapshot of this result lists all refs that are.`;
    return { unresolved: { error } };
  }
  const point = await pointAt(session, x, y);
  if (point) return { point };
  throw new Error(
    `Invalid coordinates for ${action}: x and y must be numbers from 0 to 1000. A label or a ref will do instead.`,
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
