/*
 * Each row is a sentence that carries its own expected result as brackets. They are taken out,
 * denialsIn reads the plain sentence, and brackets are set again around the spans it finds. A span
 * that is missing, too many or too long thus shows up as a difference between two readable
 * sentences.
 */
import { expect, test } from 'vitest';
import { denialsIn } from './negation.ts';

/** Brackets stand around what is denied. */
test.each([
  'No [errors, failures or timeouts were seen].',
  '[Errors were] not [shown]',
  '[The confirmation did] not [appear] and an error banner was shown',
  'The error appears and the form is not [submitted] with the invalid email',
  // Denied absence is presence.
  'The panel is no longer [hidden]',
  'No invoices are [missing]. There are no [hidden fees]',
  "[L'article n'est] plus [affiché], et il y a 3 articles de plus",
  'The items do not [disappear] after a reload',
  '[The price is] missing',
  'The cart is missing [its total]. The total is correct',
  'Only open orders are listed, no [items] with another status',
  'The subject field is shown but it is not [editable]',
  // A label denies nothing.
  'The page shows "No [results]" for the search',
  'No "[Delete" button is shown] in the second row',
  'The page did not [show an error]',
  '[The export button] doesn’t [show up]',
  'The page failed [to load the images] and shows an error',
  'No [404 page was shown] for invoice no 5 and No. 7',
  'Completes in no longer than 5 minutes',
  '0.5 % of CHF 1500 is 7.50, and 0 [errors] at 0:30',
  'Es wird kein [Fehler angezeigt], aber die Seite ist leer',
  '[Der Fehler erscheint] nicht nach dem Speichern',
  "[Le message d'erreur ne s'affiche] pas dans la page",
  '[El error] no [aparece], pero la página está vacía',
])('%s', marked => {
  // All square brackets go, so a sentence here cannot have any of its own.
  const text = marked.replace(/[[\]]/g, '');
  // The last span comes first, since brackets move everything behind them. In "Errors were not
  // shown" the spans are 0 to 11 and 16 to 21; with the first one marked before, the second would
  // have moved by two.
  const found = denialsIn(text).reduceRight(
    (rest, { start, end }) => `${rest.slice(0, start)}[${rest.slice(start, end)}]${rest.slice(end)}`,
    text,
  );
  expect(found).toBe(marked);
});
