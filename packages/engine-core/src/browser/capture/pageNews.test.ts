import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { PageNews } from './pageNews.ts';

test('a page cannot harm the host with what it writes to the console', () => {
  const news = new PageNews();
  let write = (_line: object): void => {};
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
