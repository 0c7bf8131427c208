import { expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { ScreencastFrame } from '../../contracts/browserService.ts';

const { service, openSession } = openAgentBrowser();

test('people see what an agent does, also after the browser was replaced, until they stop looking', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/toast' });
  const frames: ScreencastFrame[] = [];
  const never = vi.fn();
  service.onScreencastFrame(sessionId, frame => frames.push(frame));
  service.onScreencastFrame(sessionId, never)();
  const nextFrame = async () => {
    const count = frames.length;
    await expect.poll(() => frames.length, { timeout: 10_000 }).toBeGreaterThan(count);
  };

  await service.startScreencast(sessionId);
  expect(frames).toHaveLength(1);
  expect(Buffer.from(frames[0]!.data, 'base64').subarray(0, 2).toString('hex')).toBe('ffd8');

  await Promise.all([nextFrame(), act('navigate', { url: '/obstacles/table' })]);
  await service.browserOf(sessionId)!.context.close();
  await Promise.all([nextFrame(), act('screenshot')]);
  expect(frames.map(({ timestamp }) => timestamp)).toEqual(
    frames.map(({ timestamp }) => timestamp).toSorted((a, b) => a - b),
  );

  await service.stopScreencast(sessionId);
  const { length } = frames;
  await act('navigate', { url: '/obstacles/toast' });
  expect(frames).toHaveLength(length);
  expect(never).not.toHaveBeenCalled();
});
