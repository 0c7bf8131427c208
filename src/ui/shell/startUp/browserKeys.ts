import { getDesktopApi } from '@zorvanta/platform';

/** With Ctrl or Cmd: bookmarks, downloads, history, new windows, opening, printing, saving, sources, and the end. */
const BROWSER_KEYS = new Set('dhjnopstuw');

type Keys = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

/** Whether Chromium would do something that has no place in an application. Above all Ctrl+W would end it. */
function isBrowserKey({ key, ctrlKey, metaKey, altKey, shiftKey }: Keys): boolean {
  if (!(ctrlKey || metaKey) || altKey) return false;
  // For those who look into the page.
  if (shiftKey && key.toLowerCase() === 'j') return false;
  return BROWSER_KEYS.has(key.toLowerCase()) || key === 'F4';
}

/** Screens may use these keys for themselves. */
export function ignoreBrowserKeys(): void {
  // An ordinary browser keeps its keys.
  if (!getDesktopApi()) return;
  window.addEventListener('keydown', event => {
    if (isBrowserKey(event)) event.preventDefault();
  });
}
