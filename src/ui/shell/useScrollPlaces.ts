import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useLocation, useNavigationType } from 'react-router';

/** So long a page may take to grow to the height that it was left at. */
const PATIENCE_MS = 1000;

/** For the element that all pages scroll in: each begins at its top, and who comes back finds it as it was left. */
export function useScrollPlaces(): RefObject<HTMLElement | null> {
  const scroller = useRef<HTMLElement>(null);
  const places = useRef(new Map<string, number>());
  const { key, pathname } = useLocation();
  const isReturn = useNavigationType() === 'POP';
  const placeToShow = useEffectEvent(() => (isReturn && places.current.get(key)) || 0);
  const remember = useEffectEvent((place: number) => places.current.set(key, place));

  // biome-ignore lint/correctness/useExhaustiveDependencies: another entry in the history of the same page moves nothing.
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const place = placeToShow();
    const patientUntil = performance.now() + PATIENCE_MS;
    let frame = 0;
    const seek = () => {
      element.scrollTop = place;
      if (element.scrollTop < place - 1 && performance.now() < patientUntil)
        frame = requestAnimationFrame(seek);
    };
    seek();
    const onScroll = () => remember(element.scrollTop);
    const leaveToUser = () => cancelAnimationFrame(frame);
    element.addEventListener('scroll', onScroll, { passive: true });
    element.addEventListener('wheel', leaveToUser, { passive: true });
    return () => {
      leaveToUser();
      element.removeEventListener('scroll', onScroll);
      element.removeEventListener('wheel', leaveToUser);
    };
  }, [pathname]);
  return scroller;
}
