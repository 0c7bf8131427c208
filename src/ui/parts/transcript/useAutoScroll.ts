import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

/** So near the end counts as being there. In pixels. */
const END = 48;
const SPACE_ABOVE_CARD = 8;

export interface AutoScroll {
  messagesContainerRef: RefObject<HTMLDivElement | null>;
  contentRef: RefObject<HTMLDivElement | null>;
  /** The newest message is out of sight. */
  isAway: boolean;
  scrollToEnd: () => void;
  /** For a reader who has opened something: it must not move away under their eyes. */
  stopFollowing: () => void;
  onScroll: () => void;
}

/** Keeps the newest message in view, unless the user has scrolled up to read. */
export function useAutoScroll(turnCount: number): AutoScroll {
  const messagesContainerRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const lastSeen = useRef({ scrollTop: 0, scrollHeight: 0, clientHeight: 0 });
  const [isAway, setIsAway] = useState(false);

  const goToEnd = useCallback((wish?: ScrollBehavior) => {
    const container = messagesContainerRef.current;
    if (!container) return;
    const place = restingPlace(container);
    const distance = place - container.scrollTop;
    const isFar = distance > container.clientHeight;
    const wantsMotion = !matchMedia('(prefers-reduced-motion: reduce)').matches;
    const behavior = wish ?? (wantsMotion && !isFar ? 'smooth' : 'instant');
    if (distance > 0) container.scrollTo({ top: place, behavior });
  }, []);

  const onScroll = useCallback(() => {
    const container = messagesContainerRef.current;
    if (!container) return;
    const before = lastSeen.current;
    const place = placeOf(container);
    lastSeen.current = place;
    const { scrollTop, scrollHeight, clientHeight } = place;
    // Zooming and resizing move the view as well, and are no wish to read something else.
    const isMovedByUser = scrollHeight === before.scrollHeight && clientHeight === before.clientHeight;
    if (scrollHeight - clientHeight - scrollTop < END) isFollowing.current = true;
    else if (isMovedByUser && scrollTop < before.scrollTop) isFollowing.current = false;
    setIsAway(!isFollowing.current);
  }, []);

  useLayoutEffect(() => goToEnd('instant'), [goToEnd]);

  // What the user has just sent is what they want to see.
  const knownCount = useRef(turnCount);
  useEffect(() => {
    if (turnCount > knownCount.current) {
      isFollowing.current = true;
      goToEnd();
    }
    knownCount.current = turnCount;
  }, [turnCount, goToEnd]);

  useEffect(() => {
    const container = messagesContainerRef.current;
    const content = contentRef.current;
    if (!container || !content) return;
    const observer = new ResizeObserver(() => {
      if (isFollowing.current) goToEnd();
      // Or the next jump of the user, to a match of a search for one, would look like a part of this change.
      lastSeen.current = placeOf(container);
    });
    observer.observe(container);
    observer.observe(content);
    return () => observer.disconnect();
  }, [goToEnd]);

  const scrollToEnd = useCallback(() => {
    isFollowing.current = true;
    setIsAway(false);
    goToEnd();
  }, [goToEnd]);
  const stopFollowing = useCallback(() => {
    isFollowing.current = false;
  }, []);

  return { messagesContainerRef, contentRef, isAway, scrollToEnd, stopFollowing, onScroll };
}

/** The end, but what a card says first is at its top, and some are higher than the view. */
function restingPlace(container: HTMLElement): number {
  const { scrollHeight, clientHeight, scrollTop } = container;
  const end = scrollHeight - clientHeight;
  // A turn may end with the button of its recording.
  const [latestCard] = Array.from(
    container.querySelectorAll('[data-turn]:last-child > [data-card]:not(:empty):nth-last-child(-n + 2)'),
  ).slice(-1);
  if (!latestCard) return end;
  const distance = latestCard.getBoundingClientRect().top - container.getBoundingClientRect().top;
  return Math.min(end, scrollTop + distance - SPACE_ABOVE_CARD);
}

const placeOf = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement) => ({
  scrollTop,
  scrollHeight,
  clientHeight,
});
