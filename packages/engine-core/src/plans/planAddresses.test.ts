import type { TestPlanV2Criterion } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  addressesOn,
  evaluateUrlHostFloor,
  promoteCheckTextUrlPin,
  resolveSavedPlanInitialUrl,
} from './planAddresses.ts';

test.each<[text: string, url?: string]>([
  ['Open shop.test.', 'https://shop.test'],
  ['Open the shop at shop.test/cart and sign in as anna.miller', 'https://shop.test/cart'],
  ['Rufe die Seite "shop.test" auf', 'https://shop.test'],
  ['shop.test', 'https://shop.test'],
  ['Go to localhost:4000', 'http://localhost:4000'],
  ['Sign in through (https://shop.test/login).', 'https://shop.test/login'],
  ['Sign in as anna.miller'],
  ['Open the shop and sign in as anna.miller'],
  ['Open the shop, e.g. the page of the lamp'],
  ['Open report.pdf'],
  ['Open Settings.Then wait'],
  ['Open anna@shop.test'],
  ['Open https://anna:secret@shop.test'],
  ['Open 0.0.0.0'],
])('the setup step "%s" opens %s', (text, url) => {
  expect(resolveSavedPlanInitialUrl(undefined, { steps: [{ type: 'setup', text }] })?.url).toBe(url);
});

test("the plan's own address goes before the session's, and that one before an action's", () => {
  const setup = { type: 'setup', text: 'Open setup.test' } as const;
  const action = { type: 'action', text: 'Go to https://action.test' } as const;
  const resolve = (initialUrl: string, ...steps: { type: 'setup' | 'action'; text: string }[]) =>
    resolveSavedPlanInitialUrl('session.test', { config: { initialUrl }, steps })?.url;
  expect(resolve('config.test', setup)).toBe('https://config.test');
  expect(resolve('about:blank', action, setup)).toBe('https://setup.test');
  expect(resolve('', action)).toBe('https://session.test');
  expect(resolveSavedPlanInitialUrl('about:blank', { steps: [action] })?.url).toBe('https://action.test');
  for (const own of ['file:///home/ada/shop.html', 'https://ada:secret@shop.test']) {
    expect(resolveSavedPlanInitialUrl(own, { steps: [action] })).toBeUndefined();
  }
});

test.each<[criterion: TestPlanV2Criterion, address?: string]>([
  [{ check: 'The address is https://shop.test/thanks.' }, 'https://shop.test/thanks'],
  [{ check: 'The address is not https://shop.test/thanks' }],
  [{ check: 'https://a.test leads to https://b.test' }],
  [{ check: 'The address is https://shop.test', strict: false }],
  [{ check: 'The link to https://shop.test is called so', expectedValue: 'Shop' }],
])('%j wants the address %s', (criterion, address) => {
  expect(promoteCheckTextUrlPin(criterion)).toBe(address);
});

test.each([
  ['http://www.shop.test/thanks/#top', 'match'],
  ['https://shop.test/orders/7', 'match'],
  ['https://partner.test', 'match'],
  ['https://shop.test/elsewhere', 'indeterminate'],
  ['https://evil.test/thanks', 'host-mismatch'],
])('for a browser on a page with links, %s is a %s', (wanted, kind) => {
  const outline = '- link "Order":\n  - /url: /orders/7\n- text: Visit https://partner.test/.';
  const seen = addressesOn({ url: 'https://shop.test/thanks', outline });
  expect(evaluateUrlHostFloor(wanted, seen).kind).toBe(kind);
});
