import { cardNameOf, shownAs, wordsOfCard } from '@zorvanta/platform';
import {
  type RefCallback,
  type RefObject,
  startTransition,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { ChatTurn } from './chatTurns.ts';

/** So far beyond the view turns are drawn, and so near it they have to be drawn already. In pixels. */
const DRAWN_AROUND = 1100;
const NEEDED_AROUND = 800;

interface Range {
  first: number;
  last: number;
  /** Stays wherever the view goes, or words and the keyboard's place would be lost. */
  inUse?: number;
}

/** A turn that is drawn, or else the height of its place. */
export interface WindowItem {
  turn: ChatTurn;
  height?: number;
}

interface TurnWindow {
  items: WindowItem[];
  firstDrawn: number;
  isSettled: boolean;
  measure: RefCallback<HTMLElement>;
  update: () => void;
}

/**
 * Draws only the turns near the view. Each needs its index as `data-turn`. The browser keeps
 * what is read in its place when heights turn out different.
 */
export function useTurnWindow(
  turns: readonly ChatTurn[],
  container: RefObject<HTMLElement | null>,
): TurnWindow {
  const [heights] = useState(() => new Map<number, number>());
  const heightOf = (turn: ChatTurn) => {
    const known = heights.get(turn.index);
    if (known !== undefined) return known;
    const estimate = estimateHeight(turn);
    heights.set(turn.index, estimate);
    return estimate;
  };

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
        const index = Number((target as HTMLElement).dataset.turn);
        // An element that has left the page reports no height.
        if (target.isConnected) heights.set(index, borderBoxSize[0].blockSize);
      }
      update();
    });
    return element => {
      if (!element) return;
      observer.observe(element);
      return () => observer.unobserve(element);
    };
  }, [heights, update]);

  // At first one empty place stands for many turns: hundreds of places would delay the first picture.
  const [isSettled, setIsSettled] = useState(false);
  useEffect(() => {
    // A busy machine has no idle moment, and the browser's search has to find old turns there too.
    const wait = requestIdleCallback(() => startTransition(() => setIsSettled(true)), { timeout: 1000 });
    return () => cancelIdleCallback(wait);
  }, []);
  const items: WindowItem[] = [];
  for (const turn of turns) {
    const { index } = turn;
    const isDrawn =
      (index >= range.first && index <= range.last) || index === range.inUse || index === turns.length - 1;
    const height = isDrawn ? undefined : heightOf(turn);
    const before = items.at(-1);
    if (!isSettled && height !== undefined && before?.height !== undefined) before.height += height;
    else items.push({ turn, height });
  }
  return { items, firstDrawn: range.first, isSettled, measure, update };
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
function estimateHeight({ messages }: ChatTurn): number {
  const shown = messages.filter(shownAs);
  const lines = shown.reduce((sum, { text = '' }) => sum + Math.ceil(text.length / 90), 0);
  const onCards = shown.reduce((sum, each) => sum + (cardNameOf(each) ? wordsOfCard(each).length : 0), 0);
  return 60 + shown.length * 44 + lines * 21 + onCards * 110;
}
