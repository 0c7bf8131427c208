/*
 * Watches elements with one IntersectionObserver and reports the steps belonging to those that
 * come near the view. A caller registers an element with its step through the returned `watch`,
 * and calls the function it gets back to stop watching.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { useEffect, useRef, useState } from 'react';

/** Reports steps whose empty picture comes into view, several at a time. */
export function useSeenSteps(onSeen: (steps: ChatMessage[]) => void) {
  const latest = useRef(onSeen);
  useEffect(() => {
    latest.current = onSeen;
  });
  // Built once, so it calls through the ref: a new `onSeen` takes effect without observing
  // everything again.
  const [watcher] = useState(() => new SeenSteps(steps => latest.current(steps)));
  useEffect(() => () => watcher.disconnect(), [watcher]);
  return watcher.watch;
}

class SeenSteps {
  readonly #steps = new WeakMap<Element, ChatMessage>();
  readonly #seen = new WeakSet<Element>();
  readonly #observer: IntersectionObserver;

  constructor(onSeen: (steps: ChatMessage[]) => void) {
    const noteSeen = (entries: IntersectionObserverEntry[]) => {
      const seen = entries.filter(({ isIntersecting }) => isIntersecting).map(({ target }) => target);
      for (const place of seen) {
        this.#seen.add(place);
        this.#observer.unobserve(place);
      }
      if (seen.length > 0) onSeen(seen.map(place => this.#steps.get(place) as ChatMessage));
    };
    this.#observer = new IntersectionObserver(noteSeen, { scrollMargin: '300px' });
  }

  readonly watch = (place: Element, step: ChatMessage): (() => void) => {
    this.#steps.set(place, step);
    // A place already reported is not observed again, or registering it anew would report its step
    // twice.
    if (!this.#seen.has(place)) this.#observer.observe(place);
    return () => this.#observer.unobserve(place);
  };

  disconnect(): void {
    this.#observer.disconnect();
  }
}
