import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { addressesOn, movedTo, resolveSavedPlanInitialUrl } from './planAddresses.ts';

const action = (text: string): PlanStep => ({ type: 'action', text });

test.each<[text: string, url?: string]>([
  ['Open shop.test.', 'https://shop.test'],
  ['Open the shop at shop.test/cart and sign in as anna.miller', 'https://shop.test/cart'],
  ['Rufe die Seite "shop.test" auf', 'https://shop.test'],
  ['shop.test', 'https://shop.test'],
  ['Go to localhost:4000', 'http://localhost:4000'],
  ['Go to http://devbox:3000/', 'http://devbox:3000/'],
  ['Sign in through (https://shop.test/login).', 'https://shop.test/login'],
  ['Otwórz stronę https://shop.test/cart.', 'https://shop.test/cart'],
  ['https://shop.test/cart を開く', 'https://shop.test/cart'],
  // The rest is not where the test takes place.
  ['Type https://acme.example into the website field'],
  ['Paste "https://cdn.example/a.png" into the image address field'],
  ['Add a comment "see https://jira.example/X-1"'],
  ['Wklej https://acme.example w pole adresu'],
  ['https://acme.example in das Feld eintragen'],
  ['Fill in acme.example as homepage and save'],
  ['Click "Open https://status.example" in the footer'],
  ['Open the settings and type https://acme.example into the website field'],
  ['Sign in as anna.miller'],
  ['Open the shop and sign in as anna.miller'],
  ['Open the shop, e.g. the page of the lamp'],
  ['Open report.pdf'],
  ['Open Settings.Then wait'],
  ['Open anna@shop.test'],
  ['Open https://anna:secret@shop.test'],
  ['Open 0.0.0.0'],
])('a plan whose first step is "%s" begins at %s', (text, url) => {
  expect(resolveSavedPlanInitialUrl('https://own.test', { steps: [action(text)] })).toBe(url);
});

test("the plan's own address goes before that of its first step, and no later step counts", () => {
  const steps = [action('Open first.test'), action('Open https://later.test')];
  const resolve = (initialUrl: string, ...given: PlanStep[]) =>
    resolveSavedPlanInitialUrl('https://own.test', { config: { initialUrl }, steps: given });
  expect(resolve('config.test', ...steps)).toBe('https://config.test');
  expect(resolve('about:blank', ...steps)).toBe('https://first.test');
  expect(resolve('', action('Close the cookie notice'), ...steps)).toBeUndefined();
});

test('a site that opens with the password in the address of the user is opened with it', () => {
  const own = 'https://ada:secret@shop.test';
  expect(resolveSavedPlanInitialUrl(own, { steps: [action('Open https://shop.test/cart')] })).toBeUndefined();
  expect(resolveSavedPlanInitialUrl(own, { steps: [action('Open https://new.test')] })).toBe(
    'https://new.test',
  );
});

test('a page tells where the browser is, and all that it names or links to', () => {
  const outline = '- link "Order":\n  - /url: /orders/7\n- text: Visit https://partner.test/.';
  expect(addressesOn({ url: 'https://shop.test/thanks', outline })).toEqual([
    'https://shop.test/thanks',
    'https://shop.test/orders/7',
    'https://partner.test/',
  ]);
});

test('on staging a plan opens what lies there, and the app has the same name as everywhere', () => {
  const check = (text: string) => ({ check: text, strict: true });
  const stepsAt = (host: string): PlanStep[] => [
    action(`Open ${host} and sign in as anna@kite.com`),
    {
      type: 'verify',
      text: `Look at https://${host}/thanks`,
      criteria: [check('The title is "kite.com | Thanks"'), check(`The address begins with ${host}/thanks`)],
    },
  ];
  const [from, to] = [new URL('https://kite.com'), new URL('https://staging.kite.com')];
  expect(movedTo(stepsAt('kite.com'), from, to)).toEqual(stepsAt('staging.kite.com'));
});
