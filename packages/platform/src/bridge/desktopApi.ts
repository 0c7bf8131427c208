import type { DesktopAPI } from '@zorvanta/shared/channels';

declare global {
  interface Window {
    desktopAPI?: DesktopAPI;
  }
}

/** The way to the host; nothing in an ordinary browser, where the page runs as the web build. */
export function getDesktopApi(): DesktopAPI | undefined {
  return window.desktopAPI;
}

/** What went wrong in the host, without the error's name that it puts first. Those of time limits and stops tell something. */
export const hostFailureText = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).replace(/^(?:AI_\w*|Type)?Error: /, '');
