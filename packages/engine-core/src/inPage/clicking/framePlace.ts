// Points in a frame's own window and in the window around it.
import { nextFrame, now } from '../changes/time.ts';
import { elementAt, type Point } from '../elements/tree.ts';
import { callIt } from './describeClick.ts';

/** Where the frame's window begins and how much a transformation stretches it. */
function windowOf(frame: HTMLElement): Point & { scale: number } {
  const { left, top, width } = frame.getBoundingClientRect();
  const { paddingLeft, paddingTop } = getComputedStyle(frame);
  const scale = width / frame.offsetWidth || 1;
  return {
    x: left + (frame.clientLeft + Number.parseFloat(paddingLeft)) * scale,
    y: top + (frame.clientTop + Number.parseFloat(paddingTop)) * scale,
    scale,
  };
}

export function intoFrame(frame: HTMLElement, { x, y }: Point): Point {
  const origin = windowOf(frame);
  return { x: (x - origin.x) / origin.scale, y: (y - origin.y) / origin.scale };
}

const PATIENCE_MS = 500;
/** The inner document has scrolled already, but this window follows a moment later when another process draws it. */
const FOLLOWS_MS = 200;

/** Brings the frame into view where its own document cannot: that only scrolls what lies outside of its own window. */
export async function outOfFrame(
  frame: HTMLElement,
  inner: Point,
): Promise<{ point: Point; coveredBy?: string }> {
  const start = now();
  const pointNow = (): Point => {
    const { x, y, scale } = windowOf(frame);
    return { x: x + inner.x * scale, y: y + inner.y * scale };
  };
  for (let hasScrolled = false; ; ) {
    const point = pointNow();
    const hit = elementAt(point);
    if (hit === frame) return { point };
    if (!hasScrolled && now() >= start + FOLLOWS_MS) {
      hasScrolled = true;
      frame.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
      // Of a frame larger than the window, the middle is in view by now.
      const { x, y } = pointNow();
      const isOutside = x < 0 || y < 0 || x >= innerWidth || y >= innerHeight;
      if (isOutside) scrollBy({ left: x - innerWidth / 2, top: y - innerHeight / 2, behavior: 'instant' });
      continue;
    }
    if (now() >= start + PATIENCE_MS)
      return { point, coveredBy: hit ? callIt(hit) : 'the edge of the window' };
    await nextFrame();
  }
}
