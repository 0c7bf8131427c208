/*
 * Runs refuteClaim on short claims against one fixed outline of a cart, and compares only the
 * reason that comes back. The outline serves both as the page now and as the sole page seen, so a
 * value is either on it, among the recorded actions, or nowhere. An expected `undefined` means
 * that the claim stands. The last test bounds the processor time for long, repetitive claims.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../../../tests/processorTime.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { refuteClaim } from './refuteClaim.ts';

/**
 * It has to be longer than SHORTEST_PAGE, 40 characters, or no quote would be judged at all.
 */
const CART = `- navigation:
  - link "Lamp"
- heading "Cart"
- table:
  - row:
    - cell "Brass lamp"
    - cell "3"
- paragraph: Total €54.00
- textbox "Voucher code": WELCOME10
- button "Save to wishlist"
- button "Redeem"`;

const use = (label: string, more: Partial<EvidenceAction> = {}): EvidenceAction => ({
  timestamp: 0,
  toolName: 'click_at',
  label,
  changes: [],
  ...more,
});
/**
 * The status reaches the rules through recordedTexts, so "500" counts as seen though the page
 * never shows it.
 */
const failed: EvidenceAction = use('Redeem', {
  events: { recentWrites: [{ method: 'POST', url: '/redeem', status: 500, durationMs: 9 }] },
});

/**
 * The first line becomes the title and the rest the description, which claimOf joins again as
 * separate sentences.
 */
const judge = (claim: string, actions: EvidenceAction[] = []) => {
  const [title = '', ...description] = claim.split('\n');
  const args = { title, description: description.join('\n') };
  return refuteClaim(args, { actions, page: CART, seenPages: [CART] })?.reason;
};

test.each<[string | undefined, string, EvidenceAction[]?]>([
  ['amount_never_shown', 'The page shows €99.99 for the lamp'],
  ['visible_quote_unconfirmed', 'The page shows "Payment failed"'],
  [undefined, 'Total shows €54.00 instead of €18.00'],
  [
    undefined,
    'Zero lamps are shown as "3"\nNothing is in the cart yet, and the table reads "3". Right would be "0".',
  ],
  [undefined, 'The server shows an error 500', [failed]],
  [
    undefined,
    'Script error on "Redeem"\nIt throws "Rate is undefined in cart.js!". There should be no error.',
    [
      use('Redeem', {
        events: { pageErrors: [{ name: 'Error', message: 'Rate is undefined in cart.js!' }] },
      }),
    ],
  ],
  // What a claim means, only the judge can tell.
  [undefined, '3 lamps at €18.00 and a mug at €36.00 should add up to €90.00, but the total shows €54.00'],
  [undefined, '"Brass lamp" is missing from the table'],
  [undefined, '"Save to wishlist" does nothing', [use('Save to wishlist')]],
])('%s: %s', (reason, claim, actions) => {
  expect(judge(claim, actions)).toBe(reason);
});

test('long texts are judged at once', () => {
  const texts = [
    ' ',
    '7',
    '"',
    "'",
    '[',
    '(',
    'a',
    'no ',
    'no the new ',
    '. ',
    '"a" is missing ',
    '- cell "a',
  ];
  for (const text of texts) {
    // `repeat` drops the fraction: 200,000 / 15 gives 13,333 copies of the longest text.
    const long = text.repeat(200_000 / text.length);
    const time = processorTime(() => judge(`The page shows "7"\n${long}`, [use('Redeem')]));
    // A soft expectation lets the remaining texts run after one was too slow, and the message
    // tells which it was.
    expect.soft(time, text).toBeLessThan(1000);
  }
});
