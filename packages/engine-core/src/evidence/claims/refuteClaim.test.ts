import { expect, test } from 'vitest';
import { processorTime } from '../../../../../tests/processorTime.ts';
import type { ClickTarget, PageChange } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { findMadeUpQuotes, refuteClaim } from './refuteClaim.ts';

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

const change = (what: PageChange['what'], name: string, more: Partial<PageChange> = {}): PageChange => ({
  what,
  role: 'paragraph',
  name,
  ...more,
});
const use = (
  label: string,
  changes: PageChange[] = [],
  target: Partial<ClickTarget> = {},
): EvidenceAction => ({
  timestamp: 0,
  toolName: 'click_at',
  label,
  changes,
  clickTarget: { tag: 'button', role: '', text: label, accessibleName: label, disabled: false, ...target },
});
const type = (label: string, typed: string): EvidenceAction => ({
  ...{ timestamp: 0, toolName: 'type_text_at', label, typed },
  changes: [change('value', label, { role: 'textbox', before: '', after: typed })],
});
const saved = change('came', 'Wishlist saved', { role: 'status' });
const unmet = (isHidden?: true) => ({
  form: {
    unmetRequiredFields: [{ label: 'City', name: 'city', type: 'text', ...(isHidden && { isHidden }) }],
    ...(!isHidden && { isHeldBack: true as const }),
  },
});
const removed = use('Remove', [change('gone', 'Tin bucket, €3')]);
const reload: EvidenceAction = { timestamp: 0, toolName: 'navigate', changes: [] };
const failed = (status: number, url = '/redeem'): EvidenceAction => ({
  ...use('Redeem'),
  events: { recentWrites: [{ method: 'POST', url, status, durationMs: 9 }] },
});

const judge = (claim: string, actions: EvidenceAction[], page = CART) => {
  const [title = '', ...description] = claim.split('\n');
  const args = { title, description: description.join('\n') };
  const facts = { actions, page, seenPages: [CART] };
  return (refuteClaim(args, facts) ?? findMadeUpQuotes(args, facts))?.reason;
};

test.each<[string, string, EvidenceAction[]]>([
  ['control_responded', '"Save to wishlist" does nothing', [use('Save to wishlist', [saved])]],
  ['control_responded', 'No confirmation after "Save to wishlist"', [use('Save to wishlist', [saved])]],
  ['control_responded', 'Klick auf „Redeem“ bewirkt nichts', [use('Redeem', [change('gone', 'Voucher')])]],
  [
    'control_responded',
    'Кнопка «Redeem» не работает',
    [use('Redeem', [change('state', 'Redeem', { after: 'pressed' })])],
  ],
  ['negative_state_recovered', 'The "Redeem" button is missing', []],
  ['negative_state_recovered', '"Brass lamp" is missing from the table', []],
  ['negative_state_recovered', 'The table of the cart is empty', []],
  ['negative_state_recovered', 'The field "Voucher code" loses its text', []],
  ['amount_is_right', '€3 and €15.00 should add up to €54.00, but the total shows €18.00', []],
  ['amount_never_shown', 'The page shows €99.99 for the lamp', []],
  ['visible_quote_unconfirmed', 'The page shows "Payment failed"', []],
  ['control_responded', 'Nobody is told that the wishlist was saved', [use('Save to wishlist', [saved])]],
  ['not_done', '"Redeem" has no effect', [use('Save to wishlist')]],
  ['not_done', 'Nothing is sent and no error appears after submitting', [type('Voucher code', 'WELCOME10')]],
  ['click_missed', '"Redeem" has no effect', [{ ...use('Redeem'), error: 'It lies under a dialog' }]],
  ['form_not_sent', '"Redeem" does nothing', [use('Redeem', [], unmet())]],
  ['disabled_control_prerequisite', '"Redeem" does nothing', [use('Redeem', [], { disabled: true })]],
  ['failure_unconfirmed', 'Redeeming fails with HTTP 500', [failed(200)]],
])('%s: %s', (reason, claim, actions) => {
  expect(judge(claim, actions)).toBe(reason);
});

const noticed = change('gone', 'Brass lamp is in your cart', { role: 'status' });
const clock = change('text', '10:31', { before: '10:30', after: '10:31' });
const turn = (before: string, after: string) => change('text', after, { role: 'region', before, after });
const turns = [turn('Free delivery', 'New lamps'), turn('New lamps', 'Sale')];
test.each<[string, EvidenceAction[]]>([
  ['"Redeem" does nothing', [use('Redeem')]],
  // What went by itself, and what goes on by itself.
  ['"Redeem" does nothing', [use('Redeem', [noticed, clock])]],
  ['"Redeem" does nothing', [use('Brass lamp', [turn('Sale', 'Free delivery')]), use('Redeem', turns)]],
  // A link without an aim.
  ['"Redeem" does nothing', [use('Redeem', [change('address', 'http://shop.test/cart#')])]],
  // The control that is meant is the quoted one.
  [
    '"Redeem" does nothing\nOn the page of the Brass lamp I used it twice.',
    [use('Brass lamp', [saved]), use('Redeem')],
  ],
  [
    '"Save to wishlist" does nothing\nThe page says "Wishlist saved", but it is empty.',
    [use('Save to wishlist', [saved])],
  ],
  ['"Redeem" does nothing', [use('Redeem', [], unmet(true))]],
  ['"Redeem" stays disabled with all fields filled in', [use('Redeem', [], { disabled: true })]],
  ['Redeeming fails with HTTP 500', [failed(500)]],
  ['The parcel cannot be followed: HTTP 500', [failed(500, '/api/track')]],
  [
    'Script error on "Redeem"\nIt throws "Rate is undefined in cart.js!". There should be no error.',
    [
      {
        ...use('Redeem', [saved]),
        events: { pageErrors: [{ name: 'Error', message: 'Rate is undefined in cart.js!' }] },
      },
    ],
  ],
  // It stands in the navigation and in a field, and not in the table.
  ['"Lamp" is missing from the table', []],
  ['"WELCOME10" is missing from the table', [type('Voucher code', 'WELCOME10')]],
  ['There is no way to empty the cart', [use('Redeem', [saved])]],
  ['Total shows €54.00 instead of €18.00', []],
  [
    'Zero lamps are shown as "3"\nNothing is in the cart yet, and the table reads "3". Right would be "0".',
    [],
  ],
  ['The wishlist is not kept\nAfter a reload it is empty.', [use('Save to wishlist', [saved]), reload]],
  ['The total stays the same\nI removed "Tin bucket", and it still says €54.00.', [removed]],
  ['Invoices are shown in another language', [use('Redeem', [saved])]],
])('%s', (claim, actions) => {
  expect(judge(claim, actions)).toBeUndefined();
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
    const long = text.repeat(200_000 / text.length);
    const time = processorTime(() => judge(`"Redeem" does nothing\n${long}`, [use('Redeem', [saved])]));
    expect.soft(time, text).toBeLessThan(1000);
  }
});
