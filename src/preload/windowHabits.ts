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

/** The shell closes every other window, but the user would see it for a moment. */
export function stopNewWindowKeys(): void {
  addEventListener('keydown', event => {
    // The deprecated code is what Chromium itself goes by: it is the same for every keyboard layout and alphabet.
    const key = String.fromCharCode(event.keyCode);
    if ((event.ctrlKey || event.metaKey) && (key === 'N' || key === 'T')) event.preventDefault();
  });
}
