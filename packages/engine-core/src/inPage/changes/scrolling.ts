/** Tells what an input scrolls from what was scrolled to bring its target into reach: pages learn of both late. */
export class ScrollPositions {
  private readonly before = new Map<EventTarget, string>([[document, positionOf(document)]]);
  private isTouched = false;

  /** The input has arrived, on its way through these. */
  touch(path: EventTarget[]): void {
    if (this.isTouched) return;
    this.isTouched = true;
    for (const each of path) if (each instanceof Element) this.before.set(each, positionOf(each));
  }

  hasMoved(scroller: EventTarget): boolean {
    const before = this.before.get(scroller);
    return before === undefined ? this.isTouched : before !== positionOf(scroller);
  }
}

function positionOf(scroller: EventTarget): string {
  return scroller instanceof Element
    ? `${scroller.scrollLeft} ${scroller.scrollTop}`
    : `${scrollX} ${scrollY}`;
}
