/*
 * Keeps whether the sidebar is visible, and tells components whether the window fits a media
 * query, rendering them anew when that changes.
 */
import { useCallback, useSyncExternalStore } from 'react';
import { persistedAtom } from './persistedAtom.ts';

export const NARROW_SCREEN_QUERY = '(max-width: 767px)';

export const sidebarVisibleAtom = persistedAtom('layout:sidebarVisible', true);

export const useIsNarrowScreen = (): boolean => useMediaQuery(NARROW_SCREEN_QUERY);

/** Whether the window fits the query, also when it changes. */
export function useMediaQuery(query: string): boolean {
  // With a new function at each render, React would unsubscribe and subscribe again every time.
  const watch = useCallback(
    (changed: () => void) => {
      const list = window.matchMedia(query);
      list.addEventListener('change', changed);
      return () => list.removeEventListener('change', changed);
    },
    [query],
  );
  return useSyncExternalStore(
    watch,
    () => window.matchMedia(query).matches,
    () => false,
  );
}
