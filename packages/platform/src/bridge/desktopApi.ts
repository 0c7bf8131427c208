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
