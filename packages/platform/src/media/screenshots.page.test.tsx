/*
 * Checks in a real page how stored screenshots reach the chat and an issue. Both tests spy on
 * imageStorage.get of the started platform: the first counts reads and makes one fail, the second
 * holds the answers back to choose their order. Blob addresses are fetched to see whose picture
 * they carry.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { beforeAll, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { loadMessageScreenshotsAction, messageScreenshotUrlsAtom } from './screenshots.ts';
import { useIssueImage } from './storedImages.ts';

beforeAll(async () => {
  await startPlatform();
});

const step = (id: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  sessionId: 's1',
  role: 'model',
  timestamp: 1,
  actionName: 'click',
  hasScreenshot: true,
  ...fields,
});

test('a chat loads the screenshots that it lacks, a few at a time', async () => {
  const { imageStorage } = getPlatform();
  const messages = Array.from({ length: 12 }, (_, index) => step(`m${index}`));
  // Neither may cause a read: one has no action, the other no screenshot.
  const others = [step('text', { actionName: undefined }), step('bare', { hasScreenshot: false })];
  for (const { id } of messages.slice(1)) {
    const image = { type: 'message', projectId: 'p1', sessionId: 's1', messageId: id } as const;
    await imageStorage.save({ ...image, base64: btoa(id) });
  }
  // Only the first read fails, which must not keep the other 11 from loading.
  const read = vi.spyOn(imageStorage, 'get').mockRejectedValueOnce(new Error('damaged'));
  const batches: number[] = [];
  appStore.sub(messageScreenshotUrlsAtom, () => batches.push(read.mock.calls.length));

  await appStore.set(loadMessageScreenshotsAction, { messages: [...messages, ...others], projectId: 'p1' });
  const urls = appStore.get(messageScreenshotUrlsAtom);
  // Reads made by the time of each change of the atom: two batches of five, then the remaining
  // two.
  expect(batches).toEqual([5, 10, 12]);
  expect(Object.keys(urls)).toHaveLength(11);
  expect(await (await fetch(urls.m7!)).text()).toBe('m7');

  // These 11 have their addresses already, so the count stays at 12. The first message is left out
  // because it got none.
  await appStore.set(loadMessageScreenshotsAction, { messages: messages.slice(1), projectId: 'p1' });
  expect(read).toHaveBeenCalledTimes(12);
});

test('an issue never shows the picture of the one before it', async () => {
  const answers = new Map<string, (base64: string) => void>();
  // Keeps each read open under its issue, so that the test can answer them in any order.
  vi.spyOn(getPlatform().imageStorage, 'get').mockImplementation(
    image => new Promise(resolve => answers.set('issueId' in image ? image.issueId : '', resolve)),
  );
  function Evidence({ issueId }: { issueId: string }) {
    const { imageUrl, isLoading } = useIssueImage('p1', issueId);
    return <p>{isLoading ? 'loading' : imageUrl}</p>;
  }
  const screen = await render(<Evidence issueId="first" />);
  // The same component instance gets the new issue, while the read for the first is still open.
  await screen.rerender(<Evidence issueId="second" />);
  answers.get('second')!(btoa('second'));
  await expect.element(screen.getByText(/^blob:/)).toBeVisible();
  // The late answer must neither replace the second picture nor make its address unusable.
  answers.get('first')!(btoa('first'));

  const shown = await fetch(screen.container.textContent!);
  expect(await shown.text()).toBe('second');
});
