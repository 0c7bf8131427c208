/*
 * Checks that quick steps between actions add up while the video is still seeking. A real video
 * element gets a fake clock, and the test itself sends the events that the player waits for.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { VideoPlayer } from './VideoPlayer.tsx';

/** Takes the place of a real video, and arrives where it is sent only when the test says so. */
function slowVideo() {
  let place = 0;
  let seeking = false;
  // Finds the element in the page, so the player has to be rendered first.
  const element = document.querySelector('video') as HTMLVideoElement;
  Object.defineProperties(element, {
    duration: { value: 10 },
    seeking: { get: () => seeking },
    currentTime: {
      get: () => place,
      set(to: number) {
        // A new place reads back at once, but `seeking` stays true until `arrive`.
        [place, seeking] = [to, true];
      },
    },
  });
  const tell = (event: string) => element.dispatchEvent(new Event(event));
  const arrive = () => {
    seeking = false;
    tell('timeupdate');
  };
  return { element, tell, arrive };
}

test('each key goes on from where the last one leads, although the video is still on its way', async () => {
  const markers = [1, 4, 7].map(second => ({
    timestamp: second * 1000,
    actionName: 'click_at',
    label: `Action at ${second}`,
  }));
  await render(<VideoPlayer src="data:," markers={markers} startsAtEnd onClose={() => {}} />);
  const { element, tell, arrive } = slowVideo();
  tell('loadedmetadata');
  arrive();
  tell('seeked');
  await userEvent.click(page.getByRole('button', { name: 'Previous action (Left)' }));
  // Pressed while the seek to 7 is pending, so the element still reads 7. The next press counts
  // from 4 and leads to 1.
  await userEvent.keyboard('{ArrowLeft}');
  expect(element.currentTime).toBe(7);
  arrive();
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(page.getByText('Action at 1')).toBeVisible();
  tell('seeked');
  expect(element.currentTime).toBe(1);
});
