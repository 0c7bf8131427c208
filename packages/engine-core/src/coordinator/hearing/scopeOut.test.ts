import { expect, test } from 'vitest';
import { isScopeOutRequest } from './scopeOut.ts';

test.each([
  ['Send me a daily digest of competitor news', true],
  ['be my research assistant', true],
  ['send me reports every day', true],
  ['Open the daily deals page and report issues', false],
  ['Test the morning booking flow and summarize', false],
  ['The daily summary never arrives', false],
  ['', false],
])('news on a schedule: "%s" %s', (text, isOut) => expect(isScopeOutRequest(text)).toBe(isOut));
