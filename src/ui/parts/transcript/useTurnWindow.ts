import {
  type RefCallback,
  type RefObject,
  startTransition,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { TranscriptTurn } from './transcriptTurns.ts';

/** So far beyond the view turns are drawn, and so near it they have to be drawn already. In pixels. */
const DRAWN_AROUND = 1100;
const NEEDED_AROUND = 800;

interface Range {
  first: number;
  last: number;
  /** Stays wherever the view goes, or words and the keyboard's place would be lost. */
  inUse?: number;
}

/** A turn that is drawn, or the empty place of those that are not. */
export type WindowItem = { turn: TranscriptTurn } | { key: string; height: number };

/**
 * Draws only the turns near the view. Each needs its key and index as `data-key` and `data-turn`. The browser keeps
 * what is read in its place when heights turn out different.
 */
export function useTurnWindow(
  turns: readonly TranscriptTurn[],
  container: RefObject<HTMLElement | null>,
): { items: WindowItem[]; measure: RefCallback<HTMLElement>; update: () => void } {
  const heights = useRef(new Map<string, number>()).current;
  const heightOf = (turn: TranscriptTurn) => heights.get(turn.key) ?? estimateHeight(turn);

  /** The turns between two heights of the whole transcript. */
  const turnsBetween = (top: number, bottom: number): Range => {
    let first = turns.length - 1;
    let end = 0;
    for (const turn of turns) {
      const start = end;
      end += heightOf(turn);
      if (end > top && turn.index < first) first = turn.index;
      if (start >= bottom) return { first, last: turn.index - 1 };
    }
    return { first, last: turns.length - 1 };
  };
  const rangeAround = (element: HTMLElement, distance: number) =>
    turnsBetween(element.scrollTop - distance, element.scrollTop + element.clientHeight + distance);

  // A chat opens at its end.
  const [range, setRange] = useState<Range>(() => {
    const total = turns.reduce((sum, turn) => sum + heightOf(turn), 0);
    return turnsBetween(total - window.innerHeight - NEEDED_AROUND, total);
  });

  /** Runs ahead of `range` while React draws. */
  const requested = useRef(range);

  const calculate = () => {
    const element = container.current;
    if (!element) return;
    const hasEmptyPlaceInView = !covers(range, rangeAround(element, 0));
    if (!hasEmptyPlaceInView && covers(requested.current, rangeAround(element, NEEDED_AROUND))) return;
    const next = { ...rangeAround(element, DRAWN_AROUND), inUse: turnInUse(element) };
    requested.current = next;
    if (hasEmptyPlaceInView) setRange(next);
    // What is still out of view can be drawn in the pauses between the frames.
    else startTransition(() => setRange(next));
  };
  const latest = useRef(calculate);
  useLayoutEffect(() => {
    latest.current = calculate;
  });
  const update = useCallback(() => latest.current(), []);

  const measure = useMemo((): RefCallback<HTMLElement> => {
    const observer = new ResizeObserver(entries => {
      for (const { target, borderBoxSize } of entries) {
        const { key } = (target as HTMLElement).dataset;
        // An element that has left the page reports no height.
        if (key && target.isConnected) heights.set(key, borderBoxSize[0].blockSize);
      }
      update();
    });
    return element => {
      if (!element) return;
      observer.observe(element);
      return () => observer.unobserve(element);
    };
  }, [heights, update]);

  const items: WindowItem[] = [];
  let skipped = 0;
  for (const turn of turns) {
    const { index } = turn;
    const isDrawn =
      (index >= range.first && index <= range.last) || index === range.inUse || index === turns.length - 1;
    if (!isDrawn) {
      skipped += heightOf(turn);
      continue;
    }
    if (skipped > 0) items.push({ key: `before ${turn.key}`, height: skipped });
    skipped = 0;
    items.push({ turn });
  }
  return { items, measure, update };
}

const covers = (range: Range, needed: Range): boolean =>
  needed.first >= range.first && needed.last <= range.last;

/** The turn with an open editor, or else with the keyboard's focus. */
function turnInUse(container: HTMLElement): number | undefined {
  const used = container.querySelector('textarea') ?? document.activeElement;
  const turn = container.contains(used) && used?.closest<HTMLElement>('[data-turn]');
  return turn ? Number(turn.dataset.turn) : undefined;
}

/** Near enough for the scroll bar; what is drawn is measured. */
function estimateHeight({ userMessage, responses, segments }: TranscriptTurn): number {
  const lines = responses.reduce((sum, { text = '' }) => sum + Math.ceil(text.length / 90), 0);
  const groups = segments.length - responses.length;
  return (userMessage ? 100 : 40) + responses.length * 48 + lines * 21 + Math.max(0, groups) * 40;
}
