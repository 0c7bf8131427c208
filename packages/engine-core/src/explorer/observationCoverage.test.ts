/*
 * Checks when a plan counts as holding a fact that the agent noted. The two tables try single
 * facts against a draft, once for covered and once for not covered. The last test logs notes
 * through the tool and lets findMissingPlanObservations sort out which of them the plan still
 * lacks.
 */
import { expect, test } from 'vitest';
import type { ReportedIssue } from '../contracts/explorer.ts';
import { newExplorer } from './explorer.fixture.ts';
import { findMissingPlanObservations, isPlanObservationCovered } from './observationCoverage.ts';

// One value is enough: the lamps pass on €290.00 alone. The 3 of the cart counts because the fact
// has no better value. Order numbers, dates and addresses pass without being mentioned, as another
// run has others. The long thank-you quote is no label, so its words are counted: ten remain
// without stop words, a third of them is 3.33, and page, says, thank, you and order make five.
test.each([
  ['The plan costs "$49 / mo"', 'Check that Pro is offered for $49/mo'],
  ['Brass reading lamp costs €145.00', 'Check that the lamp is sold for €145.00'],
  ['The delivery costs 4,90 €', 'Check the delivery of 4,90 €'],
  ['The country filter is set to Germany', 'Select Germany as the country'],
  ['The quantity is 5', 'Set Quantity to 5'],
  ['The size is M', "Select the size 'M'"],
  ["The seller's discount is 12.5%", "Check the seller's 12.5% discount"],
  ['Страна доставки is Германия', 'Страна доставки: Германия'],
  ['See https://shop.test/terms.', 'Open https://shop.test/terms'],
  ['The cart holds 3 items', 'Check that there are 3 things in the cart'],
  [
    'The page says "Thank you for your order. We will write to you soon."',
    'Check that the page says thank you for the order',
  ],
  ['2 lamps at €145.00, together €290.00, where the page says €145.00', 'Check the total of €290.00'],
  ['The order "BW-1001" comes on "8 January 2027", or on 2027-01-09', 'Place the order'],
  ['The order number is 1002345', 'Place the order'],
  ['Its account is at https://shop.test/accounts/7cb2e263', 'Open the account'],
])('"%s" is in "%s"', (fact, draft) => {
  expect(isPlanObservationCovered(fact, draft)).toBe(true);
});

// Values must match whole: $49 is not in $499, nor 5 in 15. The 1 of "1 lamp" is dropped beside
// €145.00, so "Put 1 lamp" does not cover that fact. The phone number leaves four terms, of which
// two are needed, and the draft has only "checkout".
test.each([
  ['The plan costs $49', 'Check that Pro is offered for $499'],
  ['The plan costs $49', 'Check that Pro is offered for $49.50'],
  ['The quantity is 5', 'Set Quantity to 15'],
  ['The size is M', 'Select a medium size'],
  ['1 lamp at €145.00 in "Order BW-1001"', 'Put 1 lamp into the cart'],
  ['Checkout asks for a phone number', 'Go to the checkout'],
  ['The page says "Thank you for your order. We will write to you soon."', 'Send the order'],
])('"%s" is not in "%s"', (fact, draft) => {
  expect(isPlanObservationCovered(fact, draft)).toBe(false);
});

test('a plan needs the facts that still hold, in its own texts, and nothing of a defect', async () => {
  const { runtime, session, call } = newExplorer();
  // Goes through the tool as an agent would, so the notes land in the turn's checkpoints in this
  // order.
  const note = (fact: string, purpose = 'include_in_plan', replaces: string[] = []) =>
    call('log_observation', { decision: 'capture', observations: [{ fact, purpose, replaces }] });
  // Withdrawn by the last note, which names it word for word in "replaces".
  await note('The total is "$10"');
  await note('The customer is called "Annab"');
  // The word is a key of the step below but stands in none of its texts, so it has to be reported.
  await note('The badge says "criteria"');
  await note('The lamp costs €145.00, the stool €129.00');
  await note('Gifts are wrapped in paper');
  // Also in the reported issue as "19,50 €". A plan that asked for it would demand the defect.
  await note('The summary says €19.50');
  // Four values, one more than the limit of three, so it is taken for a snapshot and not asked
  // for.
  await note('Now the lamp is at 61.00, the stool at 62.00, the clock at 63.00, all at 186.00');
  // Being context only, it removes the old total without adding a fact of its own.
  await note('The total is now different', 'context_only', ['The total is "$10"']);
  runtime.turn.reportedIssues.push({
    title: 'Wrong total',
    description: 'The summary says "Total 19,50 €". It should be €29.00.',
  } as ReportedIssue);
  // With the timestamp 1 the token has to resolve so that the name reads "Annab". The check with
  // 129.00 € covers the note on lamp and stool, though the lamp's price is missing.
  const steps = [
    { type: 'action' as const, text: 'Enter Anna{{unique}} as the name' },
    { type: 'verify' as const, text: 'Look', criteria: [{ check: 'The order of 129.00 € is there' }] },
  ];
  const context = { session, turnTimestamp: 1 };
  // Oldest first. The gifts have no "oneOf", since that fact names no value that the plan could
  // quote.
  expect(findMissingPlanObservations(runtime, context, { steps })).toEqual([
    { fact: 'The badge says "criteria"', oneOf: ['criteria'] },
    { fact: 'Gifts are wrapped in paper' },
  ]);
});
