// What Chromium does for the windows of a browser, and what an application's window should do in its place.

const SMALLEST = { width: 375, height: 600 };

export function keepSmallestSize(): void {
  let nextLook = 0;
  const growToSmallest = (looks: number) => {
    const width = Math.max(outerWidth, SMALLEST.width);
    const height = Math.max(outerHeight, SMALLEST.height);
    if (width !== outerWidth || height !== outerHeight) resizeTo(width, height);
    clearTimeout(nextLook);
    if (looks > 1) nextLook = window.setTimeout(growToSmallest, 100, looks - 1);
  };
  // Chromium forgets a size that it is asked for while it is still busy with the last one, and says late how large a
  // window is now. Only a few looks, because a screen can be too small for the window.
  addEventListener('resize', () => growToSmallest(5));
}

/** Bookmarks, downloads, history, settings, new windows, opening, printing, saving, sources, and the end. */
const BROWSER_KEYS = { mac: [...'DJNOPSTUWY', ','], others: [...'DHJNOPSTUW', 'F4'] };

type Keys = Pick<KeyboardEvent, 'key' | 'keyCode' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

/** Whether Chromium would do something that has no place in an application. Above all Ctrl+W would end it. */
export function isBrowserKey(event: Keys, platform: string): boolean {
  const { key, keyCode, ctrlKey, metaKey, altKey, shiftKey } = event;
  const isMac = platform === 'darwin';
  // On a Mac, Ctrl with a letter edits text.
  if (altKey || !(isMac ? metaKey && !ctrlKey : ctrlKey)) return false;
  // The deprecated code is what Chromium itself goes by: it is the same for every alphabet.
  const names = [key.toUpperCase(), String.fromCharCode(keyCode)];
  // For those who look into the page.
  if (!isMac && shiftKey && names.includes('J')) return false;
  return BROWSER_KEYS[isMac ? 'mac' : 'others'].some(name => names.includes(name));
}

/** Screens may use these keys for themselves. */
export function ignoreBrowserKeys(platform: string): void {
  addEventListener('keydown', event => {
    if (isBrowserKey(event, platform)) event.preventDefault();
  });
}
