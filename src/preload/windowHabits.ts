// What Chromium does for the windows of a browser, and what an application's window should do in its place.

const SMALLEST = { width: 375, height: 600 };

export function keepSmallestSize(): void {
  addEventListener('resize', () => {
    const width = Math.max(outerWidth, SMALLEST.width);
    const height = Math.max(outerHeight, SMALLEST.height);
    if (width !== outerWidth || height !== outerHeight) resizeTo(width, height);
  });
}

/** The shell closes every other window, but the user would see it for a moment. */
export function stopNewWindowKeys(): void {
  addEventListener('keydown', event => {
    // The deprecated code is what Chromium itself goes by: it is the same for every keyboard layout and alphabet.
    const key = String.fromCharCode(event.keyCode);
    if ((event.ctrlKey || event.metaKey) && (key === 'N' || key === 'T')) event.preventDefault();
  });
}
