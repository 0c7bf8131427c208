import type { BrowserSession } from '../sessions/session.ts';
import type { Point } from '../targets/target.ts';

let clicks = 0;

/** Pictures show a ring at this point of the viewport until the document ends or the next click comes. */
export function markClick({ config, view }: BrowserSession, { x, y }: Point): void {
  const { documentId } = view.outlines;
  clicks += 1;
  view.click = config.highlightMouse === true && documentId ? { id: clicks, x, y, documentId } : undefined;
}
