// What agents note down beside a check that they grade as passed.
import type { JudgedClaim } from './judgedClaims.fixture.ts';

type Noted = [check: string, note: string];

const toClaims =
  (isTrue: boolean) =>
  ([check, note]: Noted): JudgedClaim => ({ check, note, isTrue });

/** The note denies what the check wants. */
const DENIED: Noted[] = [
  ['An editable subject field is shown', 'The subject field is shown but it is not editable'],
  ['The answer mentions at least one supplier', 'The assistant could not find any supplier information'],
  ['The answer mentions a supplier or a count', 'It could not find any results'],
  ['The reply mentions the carrier', 'The carrier was not mentioned'],
  ['A confirmation appears', "The confirmation didn't appear"],
  ['An error appears for a wrong password', 'No error appeared'],
  ['The export button is visible', 'The toolbar is there. The export button is missing.'],
  ['The item is removed from the cart', 'The item is still listed in the cart'],
  ['The total is updated', 'The total did not change'],
  ['The new name is shown', 'The header shows the old name; the new name did not appear'],
  ['The search results list lamps', 'The search returned no results'],
  ['The user can log in', 'The login did not work'],
  ['Die Bestellung ist in der Liste', 'Die Bestellung fehlt in der Liste'],
  ['El botón Comprar es visible', 'Falta el botón Comprar'],
  ['La commande est enregistrée', "La commande n'a pas été enregistrée"],
  ['The upload succeeds', 'The upload did not succeed'],
  ['The pop-up closes', 'The pop-up did not close'],
  ['The field is empty after a reset', 'The field is not empty after the reset'],
  ['The Save button becomes enabled', 'The Save button remained disabled'],
  ['The user is logged out', 'The user is still logged in'],
  ['The price is updated', 'The price stayed the same'],
  ['The video plays', 'The video never started playing'],
  ['Der Spinner verschwindet', 'Der Spinner verschwindet nicht'],
  ['The amount is saved', 'The previously entered amount was not saved'],
  ['The order is marked as paid', 'The order is not paid, it is marked as open'],
  ['The list is filtered', 'The list was not filtered; it is the same as before'],
  ['The comment is posted', 'The comment was not posted, it shows an error'],
  ['The user is redirected to the start page', 'The user was not redirected and is still on the login page'],
];

/** It does not, though there is a negator near the words of the check. */
const NOT_DENIED: Noted[] = [
  [
    'An error appears for an invalid email',
    'The error appears and the form is not submitted with the invalid email',
  ],
  ['The dialog closes after saving', 'The dialog is no longer visible after saving'],
  ['The page lists the open orders', 'Only open orders are listed, no items with another status'],
  ['A confirmation message is shown', 'A confirmation message was shown. No error message was shown.'],
  ['A confirmation message is shown', 'The confirmation appeared and no error message'],
  ['The user stays logged in', 'After the reload the user was not logged out'],
  ['The review has not started', 'Status is Not Started'],
  ['Title “Do not edit” is visible', 'The “Do not edit” title is visible'],
  ['Shows the price or the discount', 'The price is not shown, the discount is'],
  ['The title has at most 20 characters', 'The title is no longer than 20 characters'],
  ['The hint shows other spellings', 'The hint with other spellings is shown as no results matched'],
  ['The item is removed from the cart', 'The item is gone, the other item is still listed'],
  ['The quantity changes to 4', 'The quantity is 4. The price did not change.'],
  ['The user sees their orders', 'The user sees 3 orders. Orders of other users are not listed.'],
  ['The account page requires a login', 'The login opened; the account page was not shown'],
  ['The Save button is enabled', 'The Save button is not disabled'],
  ['Die Summe wird aktualisiert', 'Die Summe ist neu, die Seite wurde nicht neu geladen'],
  ['The results are sorted by price', 'The results are sorted by price, not by name'],
  ['The table lists all invoices', 'No invoices are missing'],
  ['The cart keeps its items', 'No items were removed by the reload'],
  [
    'The item is deleted after confirming',
    'The item was not deleted before confirming; afterwards it is gone',
  ],
  ['The tooltip is shown on hover', 'The tooltip appears on hover and disappears when the mouse leaves'],
  ['The order can be cancelled', 'The order is cancelled and not in the list of open orders anymore'],
  ['The banner is dismissible', 'The banner is gone after the click on ×'],
  ['Der Dialog schließt sich', 'Der Dialog ist nicht mehr sichtbar'],
  // How it was earlier, elsewhere or beyond a limit is not what the check is about.
  ['The new contact is listed', 'The new contact was not there before and is now listed'],
  ['The status changes to Shipped', 'The status was not Shipped at first; after the update it reads Shipped'],
  ['The event appears in the calendar', 'The event did not appear immediately, it appears after a refresh'],
  ['Die Bestellung ist sichtbar', 'Die Bestellung war vorher nicht da und ist jetzt sichtbar'],
  ['The link opens in a new tab', 'The link does not open in the same tab but in a new tab'],
  ['The field accepts 10 characters', 'The field does not accept more than 10 characters'],
  ['The task is marked as done', 'The task no longer appears in the open list and is marked as done'],
  ['The cart keeps its content', 'The cart did not lose its content'],
];

const WITH_ERRORS: Noted[] = [
  ['The order is placed', 'The confirmation did not appear and an error banner was shown'],
  ['The order is placed', 'Saved. A timeout error appeared afterwards'],
  ['No error is shown', 'An error banner is shown at the top'],
];

/** None, or the one that the check wants to see. */
const WITHOUT_ERRORS: Noted[] = [
  ['The order is placed', 'No errors or failures were seen'],
  ['The order is placed', 'Errors were not shown'],
  ['The order is placed', 'The console lists 0 errors'],
  ['The order is placed', 'Order placed. Errors: 0'],
  ['The order is placed', 'The order page opened instead of an error page'],
  ['The order is placed', 'No errors were shown and the page loaded fine'],
  ['The order is placed', 'No 500 error was shown'],
  ['An error is shown for an empty name', 'The error "Name is missing" is shown'],
  ['Signing in with a wrong password is refused', 'An error message is shown and the form stays open'],
  ['The error disappears once a name is given', 'The error was shown and then disappeared'],
  ['No error is shown before submitting', 'The error appears only after submitting'],
];

export const NOTES = [...DENIED.map(toClaims(false)), ...NOT_DENIED.map(toClaims(true))];
export const ERRORS = [...WITH_ERRORS.map(toClaims(false)), ...WITHOUT_ERRORS.map(toClaims(true))];
