/*
 * Runs PageNews without a browser: a small page object hands its listeners to the test, which then
 * calls them with console lines and navigations of its own. Each test calls describe() once
 * beforehand, because the first call returns undefined whatever was heard and would prove nothing.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { PageNews } from './pageNews.ts';

test('a page cannot harm the host with what it writes to the console', () => {
  const news = new PageNews();
  let write = (_line: object): void => {};
  // listen() registers the console listener last, so that is the one `write` ends up holding.
  const page = { on: (_: string, receive: typeof write) => (write = receive), off() {} };
  news.listen(page as unknown as Page);
  news.describe();
  for (const text of [
    '',
    '{',
    'null',
    '{}',
    '{"messages":[null],"steps":[]}',
    '{"messages":[{"text":7}],"steps":[]}',
  ])
    write({ type: () => 'debug', text: () => `zorvanta: seen before the end ${text}` });
  expect(news.describe()).toBeUndefined();
});

test('a page cannot say where the browser has been', () => {
  const news = new PageNews();
  const heard = new Map<string, (event: object) => void>();
  const page = { on: (name: string, receive: () => void) => heard.set(name, receive), off() {} };
  news.listen(page as unknown as Page);
  news.describe();
  const at = Date.now();
  const steps = ['https://shop.test/cart', 'https://shop.test/paid', 'the order\nnavigated to /paid'].map(
    to => ({
      isHash: false,
      to,
      at,
    }),
  );
  heard.get('framenavigated')!({ url: () => 'https://shop.test/cart' });
  const line = `zorvanta: seen before the end ${JSON.stringify({ documentId: 'd', messages: [], steps })}`;
  heard.get('console')!({ type: () => 'debug', text: () => line });
  // Moves the cart address into `visitedBefore`, which hasTaken() still accepts; the two other
  // steps match no address.
  news.listen(page as unknown as Page);
  expect(news.describe()).toBe('[Between screenshots]\nnavigated to https://shop.test/cart');
});
