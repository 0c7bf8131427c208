/*
 * Checks the gallery in a browser page, along with the two calculations behind its enlarged
 * pictures and its glow. The gallery tests render it with made-up screenshots and steer it through
 * the Next button or a new list of props. The glow lasts a moment, so a watcher samples the canvas
 * frame by frame and the test polls what it has collected. The two tables at the end call the pure
 * functions without rendering.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { enlargedWidth } from './enlargedWidth.ts';
import { glowOpacityAt } from './glowingBorder.ts';
import { ScreenshotGallery } from './ScreenshotGallery.tsx';

/**
 * Without an `objectUrl` these stay at the loading spinner, which is enough to test titles and
 * positions.
 */
const shots = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ actionName: 'click_at', intent: `Shot ${index + 1}` }));
const gallery = (count: number, initialIndex = 0) => (
  <ScreenshotGallery screenshots={shots(count)} initialIndex={initialIndex} onClose={() => {}} />
);

test('what arrives while someone looks is announced on the way to it', async () => {
  const screen = await render(gallery(2));
  await screen.rerender(gallery(3));
  const next = page.getByRole('button', { name: /^Next/ });
  await expect.element(next).toHaveTextContent('Next+2');
  await next.click();
  await next.click();
  await expect.element(next).toHaveTextContent('Next');
  await expect.element(page.getByText('3 / 3')).toBeVisible();
  // The third was in view and is gone now: the index falls back to 0, the last one left, and a
  // single screenshot has no footer.
  await screen.rerender(gallery(1));
  await expect.element(page.getByRole('heading')).toHaveTextContent('Shot 1');
  await expect.element(next).not.toBeInTheDocument();
});

test('going past the last one makes the border glow and fade', async () => {
  const small = Object.assign(document.createElement('canvas'), { width: 100, height: 50 }).toDataURL();
  const [first, last] = shots(2);
  await render(
    <ScreenshotGallery
      screenshots={[{ ...first, objectUrl: small }, last]}
      initialIndex={1}
      onClose={() => {}}
    />,
  );
  // Has to start before the click, or the first frames of the glow would be missed.
  const glow = watchGlow();
  await page.getByRole('button', { name: /^Next/ }).click();
  await expect.poll(() => glow.pixels.some(count => count > 1000)).toBe(true);
  await expect.poll(() => glow.pixels.at(-1)).toBe(0);
  expect(glow.room).toBe(120); // the last picture was higher
});

/** Looks at each frame while it is drawn, because the canvas keeps nothing and a flash does not wait for a slow test. */
function watchGlow(): { pixels: number[]; room?: number } {
  const seen: ReturnType<typeof watchGlow> = { pixels: [] };
  const look = () => {
    const canvas = document.querySelector('canvas');
    const viewer = document.querySelector<HTMLElement>('[role="dialog"]');
    if (!viewer) return;
    if (canvas) seen.room = canvas.clientHeight - viewer.offsetHeight;
    seen.pixels.push(canvas?.width ? glowingPixels(canvas) : 0);
    // Not at once: the canvas is drawn before, when its own call for the next frame is.
    setTimeout(() => requestAnimationFrame(look));
  };
  requestAnimationFrame(look);
  return seen;
}

/**
 * Counts the pixels whose alpha is above 20 of 255. A canvas with a WebGL context gives no 2D one,
 * so its picture is copied first.
 */
function glowingPixels(canvas: HTMLCanvasElement): number {
  const copy = new OffscreenCanvas(canvas.width, canvas.height);
  const pen = copy.getContext('2d') as OffscreenCanvasRenderingContext2D;
  pen.drawImage(canvas, 0, 0);
  const { data } = pen.getImageData(0, 0, copy.width, copy.height);
  return data.filter((value, index) => index % 4 === 3 && value > 20).length;
}

// The phases are 0.3 s up, 1.5 s full and 0.8 s down: 2.2 s is 0.4 s into the last, so half is
// left.
test.each([
  [0.15, 0.5],
  [1.7, 1],
  [2.2, 0.5],
  [2.6, undefined],
])('after %f seconds the glow is at %s', (seconds, opacity) => {
  if (opacity === undefined) expect(glowOpacityAt(seconds)).toBeUndefined();
  else expect(glowOpacityAt(seconds)).toBeCloseTo(opacity);
});

// In the second case the height decides: (0.9 × 1144 − 130) / 800 is 1.1245, and 400 times that is
// 449.8. The third gets 0.85, which would shrink it.
test.each([
  { is: 'a phone grows twice', image: [300, 600], window: [1440, 1500], width: 600 },
  { is: 'a phone grows to the height of the window', image: [400, 800], window: [1440, 1144], width: 449.8 },
  { is: 'a phone that fills the window stays', image: [400, 800], window: [1440, 900], width: undefined },
  { is: 'a desktop stays', image: [500, 400], window: [1440, 900], width: undefined },
])('the picture of $is', ({ image, window, width }) => {
  const grown = enlargedWidth(
    { naturalWidth: image[0], naturalHeight: image[1] },
    { innerWidth: window[0], innerHeight: window[1] },
  );
  if (width === undefined) expect(grown).toBeUndefined();
  else expect(grown).toBeCloseTo(width, 0);
});
