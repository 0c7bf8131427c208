import type { ChatMessage } from '@zorvanta/shared-types';
import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

/** So near the end counts as being there. In pixels. */
const END = 48;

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
export function useAutoScroll({ messages }: { messages: readonly ChatMessage[] }): AutoScroll {
  const messagesContainerRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const lastTop = useRef(0);
  const [isAway, setIsAway] = useState(false);

  const goToEnd = useCallback((wish?: ScrollBehavior) => {
    const container = messagesContainerRef.current;
    if (!container) return;
    const distance = container.scrollHeight - container.clientHeight - container.scrollTop;
    const behavior = wish ?? (distance > container.clientHeight ? 'instant' : 'auto');
    if (distance > 0) container.scrollTo({ top: container.scrollHeight, behavior });
  }, []);

  const onScroll = useCallback(() => {
    const container = messagesContainerRef.current;
    if (!container) return;
    const { scrollTop, scrollHeight, clientHeight } = container;
    const isAtEnd = scrollHeight - clientHeight - scrollTop < END;
    if (isAtEnd) isFollowing.current = true;
    else if (scrollTop < lastTop.current) isFollowing.current = false;
    lastTop.current = scrollTop;
    setIsAway(!isFollowing.current);
  }, []);

  useLayoutEffect(() => goToEnd('instant'), [goToEnd]);

  // What the user has just sent is what they want to see.
  const sentCount = messages.filter(({ role }) => role === 'user').length;
  const previousSentCount = useRef(sentCount);
  useEffect(() => {
    if (sentCount > previousSentCount.current) {
      isFollowing.current = true;
      goToEnd();
    }
    previousSentCount.current = sentCount;
  }, [sentCount, goToEnd]);

  useEffect(() => {
    const container = messagesContainerRef.current;
    const content = contentRef.current;
    if (!container || !content) return;
    const observer = new ResizeObserver(() => {
      if (isFollowing.current) goToEnd();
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
