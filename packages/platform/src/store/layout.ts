/*
 * Keeps across restarts whether the sidebar is shown, and tells components whether the window is
 * at most 767 pixels wide.
 */
import { useSyncExternalStore } from 'react';
import { persistedAtom } from './persistedAtom.ts';

export const NARROW_SCREEN_QUERY = '(max-width: 767px)';

export const sidebarVisibleAtom = persistedAtom('layout:sidebarVisible', true);

/** Follows the window's width. */
export function useIsNarrowScreen(): boolean {
  // Where there is no window to measure, as in server rendering, the screen counts as wide.
  return useSyncExternalStore(watchWidth, isNarrow, () => false);
}

function watchWidth(changed: () => void): () => void {
  const query = window.matchMedia(NARROW_SCREEN_QUERY);
  query.addEventListener('change', changed);
  return () => query.removeEventListener('change', changed);
}

function isNarrow(): boolean {
  return window.matchMedia(NARROW_SCREEN_QUERY).matches;
}
