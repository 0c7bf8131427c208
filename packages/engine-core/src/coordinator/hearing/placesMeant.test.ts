/*
 * Checks the lines that describePlaces writes for the model, above all which words of the user
 * stand beside which address. The requests are plain objects, so neither a coordinator nor a model
 * takes part.
 */
import { expect, test } from 'vitest';
import { describePlaces } from './placesMeant.ts';

test('what the user wrote of staging is not told of production, whose name is a part of it', () => {
  const [production, staging] = ['https://shop.test', 'https://staging.shop.test'];
  // Both the staging address and the mail address contain "shop.test", so a mere search for the
  // host would quote this text for production, too.
  const text = 'Test the cart on staging.shop.test, the login is anna@shop.test';
  const described = describePlaces({
    text: 'Now on staging again',
    messages: [{ id: 'm', sessionId: 's', role: 'user', text, timestamp: 1 }],
    targetUrl: 'https://beta.shop.test',
    otherAddresses: [],
    leftPlaces: [production, staging],
    projectUrl: production,
  });
  // The bracket closes right behind the description, which shows that no quote follows.
  expect(described).toContain(`${production} (the project's own address)`);
  expect(described).toContain(`${staging} (earlier in this chat, of which the user wrote: "${text}")`);
});

test.each([
  { text: 'What does the mug cost in production?', movedAt: 2, isTold: true },
  // The chat has always been there.
  { text: 'Now the search', movedAt: 1, isTold: false },
])('a mere look has led away from where the tests ran: $isTold', ({ text, movedAt, isTold }) => {
  const said = ['Test the cart on staging.shop.test, you may place orders', text];
  // The messages get the times 1 and 2. A move at 2 leaves only the second one to quote; a move at
  // 1 covers both, and then nothing is told.
  const described = describePlaces({
    text: 'And the checkout with three mugs?',
    messages: said.map((text, place) => ({
      id: text,
      sessionId: 's',
      role: 'user',
      text,
      timestamp: place + 1,
    })),
    targetUrl: 'https://shop.test',
    otherAddresses: [],
    leftPlaces: ['https://staging.shop.test'],
    movedAt,
  });
  expect(described.includes(`since the user wrote: "${text}")`)).toBe(isTold);
});

test.each([
  [
    'a long message',
    (spec: string) => ({ text: spec, otherAddresses: ['http://qa7.shop.test', 'https://shop.test'] }),
  ],
  ['a long file', (spec: string) => ({ text: 'See attached', files: ['1. Log in', spec] })],
])('what %s says of an address in its middle is told with it', (_, written) => {
  const point = 'Customers write to us by the form. ';
  // These are 2800 characters, far more than the 1200 up to which a text gets no quote beside its
  // address.
  const ends = point.repeat(80);
  const spec = `${ends}\nThe new one runs\non http://qa7.shop.test only. ${ends} Log in by shop.test.\n${ends}`;
  const request = { messages: [], targetUrl: 'https://beta.test', otherAddresses: [], ...written(spec) };
  const described = describePlaces(request);
  expect(described).toMatch(/^TEST_AT_1: .*The new one runs on http:\/\/qa7\.shop\.test only\./m);
  // The host shop.test appears first within qa7.shop.test, and the quote must come from the later
  // place where it stands alone.
  expect(described).toMatch(/^TEST_AT_2: .*Log in by shop\.test\./m);
});
