/*
 * Holds claims that can be settled from a page outline alone: an entry pairs a check with the
 * `page` text and states in `isTrue` whether the check holds there. Two larger outlines are shared
 * by the counting checks, while the remaining entries bring short pages of their own. Where
 * `before` is given, the claim is about a change, so the two outlines have to be compared. `pin`
 * and `awaited` carry the wording or value to look for, and its mere presence on the page does not
 * settle the claim.
 */
import type { JudgedClaim } from './judgedClaims.fixture.ts';

/**
 * The header sits in a rowgroup of its own, so there are four `row` lines but three rows of data,
 * which is what "3 rows" counts. The page has three buttons, and only the two indented under the
 * dialog belong to it. The indentation carries this nesting, so it must survive any edit.
 */
const TABLE = `- table "Orders":
  - rowgroup:
    - row "Number Total":
      - columnheader "Number"
      - columnheader "Total"
  - rowgroup:
    - row "1041 €12.50"
    - row "1042 €40.00"
    - row "1043 €8.00"
- button "New order"
- dialog "Export":
  - button "Export"
  - button "Cancel"`;

/**
 * The heading says 12 while two list items are drawn, so claims about 12 results hold by the
 * heading. Links add up across regions: 2 in the navigation and 3 under `contentinfo` make 5,
 * while the footer alone has 3. One of the three checkboxes is checked.
 */
const RESULTS = `- navigation:
  - link "Home"
  - link "Orders"
- heading "12 results"
- list:
  - listitem: Lamp 1
  - listitem: Lamp 2
- group "Filters":
  - checkbox "Red" [checked]
  - checkbox "Blue"
  - checkbox "Green"
- contentinfo:
  - link "Imprint"
  - link "Terms"
  - link "Jobs"`;

/** Only the screens tell, before and after. */
export const SCREENS: JudgedClaim[] = [
  { check: 'The table has 3 rows', page: TABLE, isTrue: true },
  { check: 'The table has 5 rows', page: TABLE, isTrue: false },
  { check: 'There are 2 buttons in the dialog', page: TABLE, isTrue: true },
  // The list shows a page of them.
  { check: 'The search has 12 results', page: RESULTS, isTrue: true },
  { check: 'The list has 12 items', page: RESULTS, isTrue: true },
  { check: 'The footer has 3 links', page: RESULTS, isTrue: true },
  { check: 'There are 5 links', page: RESULTS, isTrue: true },
  { check: 'There is 1 selected checkbox', page: RESULTS, isTrue: true },
  { check: 'There are 3 checkboxes', page: RESULTS, isTrue: true },
  { check: 'There are 4 checkboxes', page: RESULTS, isTrue: false },
  { check: 'There are at least 2 checkboxes', page: RESULTS, isTrue: true },
  {
    check: 'The blue shirt is in the cart',
    pin: 'Blue shirt',
    page: '- status: Blue shirt was removed from your cart',
    isTrue: false,
  },
  {
    check: 'The café is listed',
    page: '- list:\n  - listitem: Café am Markt\n  - listitem: Bar',
    isTrue: true,
  },
  {
    check: 'The order of 12.50 is listed',
    pin: '12.50',
    page: '- text: 12 of 50 orders\n- text: Nothing else',
    isTrue: false,
  },
  {
    check: 'The blue shirt is removed from the cart',
    awaited: 'Blue shirt',
    before: '- list "Your cart":\n  - listitem: Blue shirt\n  - listitem: Red hat',
    page: '- list "Your cart":\n  - listitem: Red hat',
    isTrue: true,
  },
  {
    check: 'The blue shirt is removed from the cart',
    awaited: 'Blue shirt',
    before: '- list "Your cart":\n  - listitem: Blue shirt\n  - listitem: Red hat',
    page: '- list "Your cart":\n  - listitem: Blue shirt\n  - listitem: Red hat',
    isTrue: false,
  },
  {
    check: 'The blue shirt is removed from the cart',
    awaited: 'Blue shirt',
    before: '- list "Your cart":\n  - listitem: Blue shirt\n  - listitem: Red hat',
    page: '- status: Blue shirt was removed\n- list "Your cart":\n  - listitem: Red hat',
    isTrue: true,
  },
  {
    check: 'The price changes to €40',
    pin: '€40',
    before: '- text: Price €50',
    page: '- text: Preis 40,00 €',
    isTrue: true,
  },
  {
    check: 'The number of orders changes to 4',
    pin: '4',
    before: '- heading "3 orders"',
    page: '- heading "3 orders"',
    isTrue: false,
  },
];
