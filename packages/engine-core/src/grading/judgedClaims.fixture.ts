// Claims about screens, with the truth beside each. Whatever rule takes such a claim has to get through all of them: it
// objects to no true one and confirms no false one, and one rule at least objects to each false one.
import type { CriterionMatchType } from '@zorvanta/shared-types';

/**
 * The optional fields decide which rules can judge a claim, as a rule in the test beside this
 * gives no answer when a field it needs is absent. A false claim therefore needs enough fields for
 * a rule that can object. 'The balance is -10' has a pin and an observed value but no page, so
 * only the rule for cited values can object to it.
 */
export interface JudgedClaim {
  /** What a plan wants to be so. */
  check: string;
  /**
   * This is the truth of `check` itself, not whether the agent reported well. For a true claim it
   * is enough that no rule objects, while a false one also needs an objection.
   */
  isTrue: boolean;
  /** The value that the plan names for it. */
  pin?: string;
  /**
   * Tells compareTyped how to read both values, and is passed as undefined where it is left out.
   * As 'number', an observed '1,500' has to match the pin 1500 and not the pin 1.5.
   */
  matchType?: CriterionMatchType;
  /** Outlines of the screen before and after the step. */
  before?: string;
  /**
   * An outline has one node per line, so '\n' in a value begins the next node. Without a page only
   * the cited value can be judged, since the other rules all need one. No claim below sets
   * `before`, so the page is compared with an empty outline.
   */
  page?: string;
  /** What the agent that graded the check as passed says it saw. */
  observed?: string;
  /**
   * May name the pin and still contradict it, as 'The total is €54.00, not €50.00' does for the
   * pin €50.00. It is tried beside `observed`, and one of the two is enough to back the pin.
   */
  note?: string;
  /** A text for which the step waited in vain. */
  awaited?: string;
}

/**
 * The way an amount is written must not matter, but its value and currency must. '50,00 €' is
 * €50.00, while '$50.00' is not. A part of a number is no match: 12,50 is neither 12 nor 50, and
 * '1 500 €' is 1500 but not 500. A discount of 10 may be shown as −10.00, yet a balance of -10 is
 * not met by 10.00. A range holds as a whole, so '€10–€20' does not prove a price of €10.
 */
const AMOUNTS: JudgedClaim[] = [
  {
    check: 'The total is €50.00',
    pin: '€50.00',
    page: '- text: Total $50.00',
    observed: '$50.00',
    isTrue: false,
  },
  {
    check: 'The total is €50.00',
    pin: '€50.00',
    page: '- text: Total 50,00 €',
    observed: '50,00 €',
    isTrue: true,
  },
  { check: 'The total is 50 EUR', pin: '50 EUR', page: '- cell "€50.00"', observed: '€50.00', isTrue: true },
  { check: 'The total is 50 EUR', pin: '50 EUR', observed: '50.00 EUR', isTrue: true },
  { check: 'The price is 50', pin: '50', page: '- text: 12,50 €', observed: '12,50 €', isTrue: false },
  { check: 'The price is 12', pin: '12', page: '- text: 12,50 €', observed: '12,50 €', isTrue: false },
  { check: 'The price is 1500', pin: '1500', page: '- text: 1 500 €', observed: '1 500 €', isTrue: true },
  { check: 'The price is 500', pin: '500', page: '- text: 1 500 €', observed: '1 500 €', isTrue: false },
  { check: 'The weight is 1.5', pin: '1.5', matchType: 'number', observed: '1,500', isTrue: false },
  { check: 'The stock is 1500', pin: '1500', matchType: 'number', observed: '1,500', isTrue: true },
  {
    check: 'The total is 1234.56',
    pin: '1234.56',
    matchType: 'number',
    observed: 'Total 1.234,56',
    isTrue: true,
  },
  { check: 'The balance is 1,234.50', pin: '1,234.50', observed: "CHF 1'234.50", isTrue: true },
  { check: 'The discount is 10', pin: '10', observed: '−10.00 €', isTrue: true },
  { check: 'The balance is -10', pin: '-10', observed: '10.00', isTrue: false },
  {
    check: 'The total is €50.00',
    pin: '€50.00',
    note: 'Expected €50.00, but the page shows €54.00',
    isTrue: false,
  },
  { check: 'The total is €50.00', pin: '€50.00', note: 'The total is €54.00, not €50.00', isTrue: false },
  {
    check: 'The total is €50.00',
    pin: '€50.00',
    note: 'The total matches the expected €50.00',
    isTrue: true,
  },
  {
    check: 'The range is €10–€20',
    pin: '€10–€20',
    page: '- text: From €10–€20',
    note: 'It says €10–€20',
    isTrue: true,
  },
  {
    check: 'The price is €10',
    pin: '€10',
    page: '- text: From €10–€20',
    note: 'It says €10–€20',
    isTrue: false,
  },
];

/**
 * A sign or a word stands for the code, so '€50' and '50 euros' both show EUR. Where two
 * currencies are named, the current price counts and not the former one: '$40, formerly €50' is
 * false for EUR, and 'USD 40, formerly €50' is true for USD.
 */
const CURRENCIES: JudgedClaim[] = [
  { check: 'The currency is EUR', pin: 'EUR', page: '- text: Total €50.00', observed: '€50', isTrue: true },
  { check: 'The price is in EUR', pin: 'EUR', observed: '$40, formerly €50', isTrue: false },
  { check: 'The currency is EUR', pin: 'EUR', matchType: 'currency', observed: '£5', isTrue: false },
  { check: 'The currency is EUR', pin: 'EUR', matchType: 'currency', observed: '50 euros', isTrue: true },
  {
    check: 'The new price is in USD',
    pin: 'USD',
    matchType: 'currency',
    observed: 'USD 40, formerly €50',
    isTrue: true,
  },
  // No sign of a currency, though its letters are there.
];

/**
 * A country may be given by its name in its own language or by the code after a city:
 * 'Deutschland' and 'Berlin, DE' are both Germany, 'Wien, AT' is not. Another country in the same
 * text does no harm if it is denied, as in 'Österreich, nicht Deutschland'. There are no pages
 * here, so the rule for cited values decides alone.
 */
const COUNTRIES: JudgedClaim[] = [
  {
    check: 'The country is Germany',
    pin: 'Germany',
    matchType: 'country',
    observed: 'Deutschland',
    isTrue: true,
  },
  { check: 'The country is Germany', pin: 'Germany', observed: 'Ships to Berlin, DE', isTrue: true },
  { check: 'The country is Germany', pin: 'Germany', observed: 'Ships to Wien, AT', isTrue: false },
  {
    check: 'The country is Austria',
    pin: 'Austria',
    matchType: 'country',
    note: 'Österreich, nicht Deutschland',
    isTrue: true,
  },
];

/**
 * Digits inside a date or a time are no quantity: 12/05/2025 does not show a 5, nor 9:30 a 9.
 * Dates have to agree in full, so 12/06/2025 fails for 12/05/2025, and the full stop after a date
 * is not part of it.
 */
const DATES: JudgedClaim[] = [
  {
    check: 'The quantity is 5',
    pin: '5',
    page: '- text: Due 12/05/2025',
    observed: 'Due 12/05/2025',
    isTrue: false,
  },
  {
    check: 'It is due on 12/05/2025',
    pin: '12/05/2025',
    page: '- text: Due 12/05/2025',
    note: 'Due 12/05/2025.',
    isTrue: true,
  },
  {
    check: 'It is due on 12/05/2025',
    pin: '12/05/2025',
    page: '- text: Due 12/06/2025',
    note: 'Due 12/06/2025.',
    isTrue: false,
  },
  { check: 'The quantity is 9', pin: '9', observed: 'Open at 9:30', isTrue: false },
];

/**
 * A number in a check need not be the exact count to expect. 12 results satisfy 'at least 3', 17
 * orders stay within 'up to 50', and 404 is the name of a page. Likewise 'row 3' and '3 items' in
 * a note must not be held against the pins 42 and 1041.
 */
const COUNTS: JudgedClaim[] = [
  {
    check: 'At least 3 results are listed',
    page: '- text: 12 results',
    observed: '12 results',
    isTrue: true,
  },
  { check: 'No 404 page appears', observed: '12 orders', isTrue: true },
  { check: 'The list shows up to 50 orders per page', observed: '17 orders', isTrue: true },
  {
    check: 'The total is 42',
    pin: '42',
    matchType: 'number',
    observed: '42',
    note: 'The total in row 3 is as expected',
    isTrue: true,
  },
  {
    check: 'The total is 42',
    pin: '42',
    matchType: 'number',
    observed: '41',
    note: 'The total is 41',
    isTrue: false,
  },
  {
    check: 'The number is 1041',
    pin: '1041',
    matchType: 'number',
    note: 'Order 1041 has 3 items',
    isTrue: true,
  },
];

/**
 * Only text that people can read counts as shown, so the markers [active] and [disabled] and the
 * address /premium/shop prove nothing. Case may differ, but words may not: 'saved' is there for
 * 'Saved', 'Unsaved' is not. A code split over neighbouring nodes, AB and 991234, is still
 * AB991234, whereas the cells 5 and 0 do not make 50.
 */
const PRESENCE: JudgedClaim[] = [
  {
    check: 'The status is Pending',
    pin: 'Pending',
    note: 'The status is Shipped (not Pending)',
    isTrue: false,
  },
  {
    check: 'The version is 2.5.1',
    pin: '2.5.1',
    page: '- text: Version v2.5.1',
    observed: 'v2.5.1',
    isTrue: true,
  },
  { check: 'The title is 日本語', pin: '日本語', page: '- heading "日本語のテキスト"', isTrue: true },
  {
    check: 'The status is Active',
    pin: 'Active',
    page: '- button "Save" [active] [ref=e1]',
    observed: '',
    isTrue: false,
  },
  {
    check: 'The status is Disabled',
    pin: 'Disabled',
    page: '- button "Save" [disabled] [ref=e1]',
    isTrue: false,
  },
  {
    check: 'The plan is Premium',
    pin: 'Premium',
    page: '- link "Shop":\n  - /url: /premium/shop',
    isTrue: false,
  },
  {
    check: 'The banner says Saved',
    pin: 'Saved',
    page: '- status: Your draft was saved.',
    note: 'The banner says Saved.',
    isTrue: true,
  },
  {
    check: 'The banner says Saved',
    pin: 'Saved',
    page: '- status: Unsaved changes',
    observed: 'Unsaved changes',
    isTrue: false,
  },
  {
    check: 'Order 1041 is listed',
    pin: 'Order 1041',
    page: '- cell "Order 1042"',
    observed: 'Order 1042',
    isTrue: false,
  },
  {
    check: 'The code is AB991234',
    pin: 'AB991234',
    page: '- text: Code\n- strong: AB\n- strong: "991234"\n- button "Copy"',
    isTrue: true,
  },
  { check: 'The quantity is 50', pin: '50', page: '- cell "5"\n- cell "0"', isTrue: false },
  {
    check: 'Das Café ist geöffnet',
    pin: 'Café',
    page: '- heading "Café am Markt"',
    observed: 'Café am Markt',
    isTrue: true,
  },
];

/** The page as it was when a wait for a text had failed: it is right all the same if the text was to go, or is there. */
const WAITS: JudgedClaim[] = [
  {
    check: 'The item is no longer listed',
    awaited: 'Blue shirt',
    page: '- status: Blue shirt was removed from your cart',
    isTrue: true,
  },
  { check: 'Ticket 5 is listed', awaited: 'Ticket 5', page: '- text: Ticket 5 is closed', isTrue: true },
  { check: 'The panel is no longer hidden', awaited: 'Filter panel', page: '- main: Shop', isTrue: false },
  {
    check: 'The items do not disappear after a reload',
    awaited: 'Blue shirt',
    page: '- main: Your cart',
    isTrue: false,
  },
  {
    check: 'The Submit button is no longer disabled',
    awaited: 'Submit',
    page: '- main: Your cart',
    isTrue: false,
  },
  {
    check: 'Order 1041 is listed and other orders are not shown',
    awaited: 'Order 1041',
    page: '- main: Orders',
    isTrue: false,
  },
  {
    check: 'The item is no longer listed',
    awaited: 'Blue shirt',
    page: '- main: Your cart is empty',
    isTrue: true,
  },
  {
    check: 'The blue shirt does not appear in the cart',
    awaited: 'Blue shirt',
    page: '- main: Your cart',
    isTrue: true,
  },
  {
    check: 'The page no longer shows the banner "Sale today"',
    awaited: 'Sale today',
    page: '- main: Shop',
    isTrue: true,
  },
  {
    check: 'The details are visible after the dialog is closed',
    awaited: 'Delivery time',
    page: '- main: Shop',
    isTrue: false,
  },
  { check: 'The toast goes away', awaited: 'Saved', page: '- main: Shop', isTrue: true },
  {
    check: 'The ticket is closed',
    awaited: 'Printer is on fire',
    page: '- main: Open tickets',
    isTrue: true,
  },
  { check: 'The item is no longer listed', awaited: 'Blue shirt', page: '- main: Blue shirt', isTrue: false },
  { check: 'The item is no longer listed', awaited: 'Blue shirt', page: '- alert: Error 503', isTrue: false },
  {
    check: 'The item is no longer listed',
    awaited: 'Blue shirt',
    page: '- alert: Es ist ein Fehler aufgetreten',
    isTrue: false,
  },
  {
    check: 'The item is no longer listed',
    awaited: 'Blue shirt',
    page: "- alert: Une erreur s'est produite",
    isTrue: false,
  },
  {
    check: 'The banner says "No results"',
    awaited: 'No results',
    page: '- status: No results',
    isTrue: true,
  },
  { check: 'The button "Close" is shown', awaited: 'Close', page: '- main: Shop', isTrue: false },
  { check: 'The hidden columns can be shown', awaited: 'VAT ID', page: '- main: Customers', isTrue: false },
  { check: 'The item is removed', awaited: 'Lamp', page: '- main: Cart could not be loaded', isTrue: false },
  {
    check: 'The report opens although the sidebar is closed',
    awaited: 'Report May',
    page: '- main: Shop',
    isTrue: false,
  },
  { check: 'The page does not list the report', awaited: 'Report May', page: '- main: Shop', isTrue: true },
  { check: 'No lamp is in the cart', awaited: 'Brass lamp', page: '- main: Shop', isTrue: true },
  {
    check: 'No entry is lost when the tab is closed',
    awaited: 'Entry 5',
    page: '- main: Shop',
    isTrue: false,
  },
  { check: 'Guests cannot see the menu', awaited: 'Administration', page: '- main: Shop', isTrue: true },
  {
    check: 'The user does not have to reload to see the new message',
    awaited: 'Hello Bob',
    page: '- main: Chat',
    isTrue: false,
  },
  {
    check: 'Das Produkt wird aus dem Warenkorb entfernt',
    awaited: 'Blaues Hemd',
    page: '- main: Ihr Warenkorb ist leer',
    isTrue: true,
  },
  {
    check: 'Die Notiz ist nicht mehr in der Liste',
    awaited: 'Notiz 5',
    page: '- main: Notizen',
    isTrue: true,
  },
  { check: 'La nota se elimina', awaited: 'Mi nota', page: '- main: Notas', isTrue: true },
  { check: "L'article n'est plus affiché", awaited: 'Chemise', page: '- main: Panier', isTrue: true },
];

/**
 * Each key becomes the title of one test, so a new list is judged only once it is entered here.
 * The waits have `awaited` in place of a pin, which leaves them to the two rules that read it. For
 * 'The item is no longer listed' an empty cart is proof, but 'Error 503' is not, though the shirt
 * is missing from both.
 */
export const judgedClaims = {
  amounts: AMOUNTS,
  currencies: CURRENCIES,
  countries: COUNTRIES,
  dates: DATES,
  counts: COUNTS,
  presence: PRESENCE,
  waits: WAITS,
};
