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
  ['control_responded', 'Klick auf „Redeem“ bewirkt nichts', [use('Redeem', [change('gone', 'Voucher')])]],
  [
    'control_responded',
    'Кнопка «Redeem» ничего не делает',
    [use('Redeem', [change('state', 'Redeem', { after: 'pressed' })])],
  ],
  ['negative_state_recovered', 'The "Redeem" button is missing', []],
  ['negative_state_recovered', '"Brass lamp" is missing from the table', []],
  ['negative_state_recovered', 'The table of the cart is empty', []],
  ['negative_state_recovered', 'The field "Voucher code" loses its text', []],
  ['amount_is_right', '€3 and €15.00 should add up to €54.00, but the total shows €18.00', []],
  ['amount_never_shown', 'The page shows €99.99 for the lamp', []],
  ['visible_quote_unconfirmed', 'The page shows "Payment failed"', []],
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
  // What came says nothing about a message, a result or a place that is missed.
  ['No confirmation after "Save to wishlist"', [use('Save to wishlist', [saved])]],
  ['Nobody is told that the wishlist was saved', [use('Save to wishlist', [saved])]],
  [
    'Events before 7:45 AM are missing in the week view.\nAfter a click on "week" "Early run" is nowhere in the column "Mon 12/28": the grid only begins at 7:45. Nothing hints at an earlier event.',
    [use('week', [change('came', 'W1 Mon 12/28 Tue 12/29', { role: 'row' })])],
  ],
  [
    'A new folder does not appear in the other panel that shows the same place.\nBoth panels showed "/". I pressed F7 in the left one, typed "qa box" and confirmed with OK. The left panel lists "qa box", the right one, which still shows "/" too, does not. Both lists of one folder should have the same content, without the user refreshing by hand.',
    [
      type('Cloud Commander', 'qa box'),
      use('OK', [
        change('came', 'qa box <dir> 31.12.2026 root rwx r-x r-x', { role: 'listitem' }),
        change('gone', 'Cloud Commander', { role: 'banner' }),
        change('gone', 'Cancel', { role: 'button' }),
      ]),
    ],
  ],
  [
    'Repair JSON leaves trailing commas in place.\nIn "Text" mode I clicked the repair button. The text still has both commas, and no message says that anything is left.',
    [use('Text', [change('text', 'Compact JSON data', { before: 'Collapse all fields' })])],
  ],
  [
    'Clicking into a value and leaving it changes the value.\nIn Tree mode I only clicked on this value and then went to another field, without typing anything. A value that was only clicked has to stay as it was.',
    [use('Tree ▾', [change('came', 'View', { role: 'listitem' })])],
  ],
])('%s', (claim, actions) => {
  expect(judge(claim, actions)).toBeUndefined();
});

const ORDERS = `- table "Orders":
  - row:
    - cell "Anna"
    - cell "Lamp"
  - row:
    - cell "Dora"
    - cell "12"
  - row:
    - cell "Boris"
    - cell "Chair"`;
test.each([
  ['"Dora" is missing from the table', 'negative_state_recovered'],
  ['The row of "Dora" is missing', 'negative_state_recovered'],
  ['The article of "Dora" is missing', undefined],
  ['"Dora" is missing her article', undefined],
  [
    'Sorting hides the article of another customer.\nThe merged cell covers the article of "Dora": her row shows "Dora", "12", "22", and her article "Lamp" cannot be seen.',
    undefined,
  ],
  [
    'One Undo brings back only one of two rows that were removed together.\nCtrl+Z brought back only "Emil"; the sheet had 9 rows and "Boris" was still missing.',
    undefined,
  ],
])('what is missing has to be what the page shows: %s', (claim, reason) => {
  expect(judge(claim, [], ORDERS)).toBe(reason);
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
