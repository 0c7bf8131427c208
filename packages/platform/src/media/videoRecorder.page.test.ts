/*
 * Drives the real recorder and its encoder worker in a browser, then plays the finished videos
 * back. Pictures are painted in one plain colour, so the colour found at a moment tells which
 * picture was on show then. A mocked clock sets the times of the pictures, while playback is
 * measured by the real one.
 */
import { expect, test, vi } from 'vitest';
import { VideoRecorder } from './videoRecorder.ts';

function pictureOf(colour: string, width = 640, height = 360, type = 'image/jpeg'): string {
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
  // Setting the size resets the context, so the fill colour has to come after it.
  Object.assign(canvas, { width, height });
  pen.fillStyle = colour;
  pen.fillRect(0, 0, width, height);
  return canvas.toDataURL(type).split(',')[1] as string;
}

async function play(blob: Blob): Promise<HTMLVideoElement> {
  const video = document.createElement('video');
  video.muted = true;
  video.src = URL.createObjectURL(blob);
  await new Promise((resolve, reject) => {
    video.onloadeddata = resolve;
    video.onerror = () => reject(video.error);
  });
  return video;
}

/** Jumps there and names the strongest part of the colour. */
async function colourAt(video: HTMLVideoElement, seconds: number): Promise<string | undefined> {
  video.currentTime = seconds;
  await new Promise(resolve => {
    video.onseeked = resolve;
  });
  const pen = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D;
  // Draws unscaled, so only the top left pixel lands on the canvas. That is enough for a plain
  // picture, and the strongest channel survives lossy encoding.
  pen.drawImage(video, 0, 0);
  const [red = 0, green = 0, blue = 0] = pen.getImageData(0, 0, 1, 1).data;
  return [
    { name: 'red', value: red },
    { name: 'green', value: green },
    { name: 'blue', value: blue },
  ].sort((one, other) => other.value - one.value)[0]?.name;
}

test('two recordings at once keep their own pictures, at their times, and play to their end', async () => {
  // All at once, as for an encoder that has fallen behind.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  const [shop, blog] = [new VideoRecorder(), new VideoRecorder()];
  shop.addFrame(pictureOf('red'));
  blog.addFrame(pictureOf('blue'));
  clock.mockReturnValue(1000);
  shop.addFrame(pictureOf('lime'));
  // A page at rest gives no picture for a long time. Then comes one as phones give them.
  clock.mockReturnValue(4000);
  shop.addFrame(pictureOf('blue', 1179, 2556, 'image/png'));
  clock.mockReturnValue(5000);
  // Both calls read the clock before they first wait, so each recording ends at 5000 even though
  // the clock is restored at once.
  const videos = Promise.all([shop.stop(), blog.stop()]);
  clock.mockRestore();
  const [video, other] = await videos;

  if (!video || !other) throw new Error('Nothing was recorded');
  const shown = await play(video.blob);
  expect(shown.duration).toBeCloseTo(video.durationMs / 1000, 2);
  expect(video.durationMs).toBe(5000);
  // Lime came at 1000 and is repeated at 2000 and 3000, so second 3 still shows it. The last jump
  // goes backwards.
  expect([await colourAt(shown, 0.5), await colourAt(shown, 3), await colourAt(shown, 0.2)]).toEqual([
    'red',
    'green',
    'red',
  ]);
  expect(await colourAt(shown, 4.8)).toBe('blue');
  expect([shown.videoWidth, shown.videoHeight]).toEqual([1179, 2556]);
  expect(await colourAt(await play(other.blob), 4)).toBe('blue');

  shown.currentTime = 0;
  const start = performance.now();
  await shown.play();
  await new Promise(resolve => {
    shown.onended = resolve;
  });
  // A player that took a long gap for the end would stop well before 4500 ms.
  expect(performance.now() - start).toBeGreaterThan(video.durationMs - 500);
});

test('an agent that showed nothing leaves no recording', async () => {
  const recorder = new VideoRecorder();
  recorder.addFrame('no picture');
  expect(await recorder.stop()).toBeUndefined();
  // Without any frame the worker knows no such recording, yet it still answers, so this does not
  // hang.
  expect(await new VideoRecorder().stop()).toBeUndefined();
});
