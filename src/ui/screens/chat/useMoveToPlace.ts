/*
 * Remembers the offset of the box while the chat is empty, and animates from there once it is not.
 */
import { type RefObject, useLayoutEffect, useRef } from 'react';

/** The message box glides from the middle to the bottom when a chat begins. */
export function useMoveToPlace(box: RefObject<HTMLElement | null>, isEmpty: boolean): void {
  const middle = useRef<number | null>(null);

  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    if (isEmpty) {
      middle.current = element.offsetTop;
      return;
    }
    // From 300 to 700 the distance is -400, so the box starts 400px higher and slides down.
    // Clearing the offset keeps later renders still.
    const distance = middle.current === null ? 0 : middle.current - element.offsetTop;
    middle.current = null;
    if (Math.abs(distance) < 1 || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    element.animate([{ transform: `translateY(${distance}px)` }, { transform: 'none' }], {
      duration: 400,
      easing: 'cubic-bezier(0.22, 1, 0.36, 1)',
    });
  });
}
