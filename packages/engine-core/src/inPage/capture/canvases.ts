/*
 * Measures how much of the window is canvas. Canvases are gathered from the document and the
 * shadow trees, filtered by visibility, cut to the window and passed on as plain boxes, whose
 * union is then added up strip by strip.
 */
import { shadowTrees } from '../domObserver.ts';

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** The share of the window that visible canvases cover, from 0 to 1. */
export function canvasShare(): number {
  // `querySelectorAll` does not look into shadow trees, so each is searched by itself.
  const roots = [document, ...shadowTrees()];
  const canvases = roots.flatMap(root => [...root.querySelectorAll('canvas')]);
  const visible = canvases.filter(each =>
    each.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
  );
  return coveredArea(visible.map(boxInWindow)) / (innerWidth * innerHeight || 1);
}

function boxInWindow(element: Element): Box {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return {
    left: Math.max(left, 0),
    top: Math.max(top, 0),
    right: Math.min(right, innerWidth),
    bottom: Math.min(bottom, innerHeight),
  };
}

/** Canvases often lie on top of each other, and what they share counts once. */
function coveredArea(boxes: Box[]): number {
  const fromLeft = boxes.toSorted((a, b) => a.left - b.left);
  const edges = boxes.flatMap(({ top, bottom }) => [top, bottom]).sort((a, b) => a - b);
  let area = 0;
  // Between two neighbouring edges a box spans the whole strip or none of it, so adding widths is
  // enough. Equal edges give a strip of height 0.
  for (const [index, top] of edges.slice(0, -1).entries()) {
    const bottom = edges[index + 1]!;
    let width = 0;
    let end = 0;
    for (const box of fromLeft) {
      // Going from the left, only what lies beyond `end` is new: boxes from 0 to 100 and 50 to 150
      // give 100 + 50. One that reaches no further is skipped, or it would move `end` back.
      if (box.top > top || box.bottom < bottom || box.right <= end) continue;
      width += box.right - Math.max(box.left, end);
      end = box.right;
    }
    area += width * (bottom - top);
  }
  return area;
}
