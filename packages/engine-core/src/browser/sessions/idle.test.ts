import { afterEach, expect, test, vi } from 'vitest';
import { HeldSession, type ServiceHooks } from './heldSession.ts';
import { closeWhenIdle } from './idle.ts';
import type { BrowserSession, SessionHost } from './session.ts';

afterEach(() => void vi.useRealTimers());

test.for([
  { left: 'about:blank', isClosed: true },
  { left: 'https://shop.example/basket', isClosed: false },
  { left: 'https://shop.example/basket', thenOn: 'about:blank', isClosed: false },
])('a browser left on $left, then on $thenOn, closes: $isClosed', async ({ left, thenOn, isClosed }) => {
  vi.useFakeTimers();
  let url = left;
  const context = { pages: () => [{ url: () => url }], close: vi.fn(async () => {}) };
  const hooks = { onSessionClosed: async () => {} } as unknown as ServiceHooks;
  const held = new HeldSession('one', {} as SessionHost, hooks, Promise.resolve());
  held.browser = { context, config: {} } as unknown as BrowserSession;

  closeWhenIdle(held);
  if (thenOn) {
    url = thenOn;
    closeWhenIdle(held);
  }
  await vi.advanceTimersByTimeAsync(29_000);
  expect(context.close).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(context.close).toHaveBeenCalledTimes(isClosed ? 1 : 0);
});
