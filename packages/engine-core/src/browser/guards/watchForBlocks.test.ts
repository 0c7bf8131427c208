import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { BrowserActionName } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { SessionGuards } from './sessionGuards.ts';
import { watchForBlocks } from './watchForBlocks.ts';

/** A session whose page answers every question in the same way. */
function openPage(answer: () => Promise<unknown>) {
  const asked = { times: 0, url: 'https://shop.test/' };
  const frame = {
    url: () => asked.url,
    evaluate: () => {
      asked.times += 1;
      return answer();
    },
  };
  const page = { url: () => asked.url, isClosed: () => false, frames: () => [frame], mainFrame: () => frame };
  const session = {
    page: page as unknown as Page,
    context: { on() {} },
    guards: new SessionGuards(),
    host: { credentialsOf: () => [] },
    config: {},
  } as unknown as BrowserSession;
  const act = (action: BrowserActionName) =>
    watchForBlocks(session, { sessionId: 'one', action, args: {}, config: {} as never });
  return { asked, act };
}

test('a page is asked once when it comes, and not about ordinary actions on it', async () => {
  const { asked, act } = openPage(async () => ({ answer: { complaints: [] } }));
  await act('navigate');
  for (const action of ['click_at', 'type_text_at', 'key_combination', 'screenshot'] as const)
    await act(action);
  expect(asked.times).toBe(1);
  asked.url = 'https://shop.test/cart';
  await act('click_at');
  expect(asked.times).toBe(2);
});

test('a page that blocks its thread holds the guard up for a moment only, and not for ever', async () => {
  const { asked, act } = openPage(() => new Promise(() => {}));
  const start = performance.now();
  for (let action = 0; action < 8; action++) await act('screenshot');
  expect(asked.times).toBe(5);
  expect(performance.now() - start).toBeLessThan(3500);
});
