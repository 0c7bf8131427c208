import { expect, test } from 'vitest';
import { newExplorer } from './explorer.fixture.ts';
import { findMissingPlanObservations, isPlanObservationCovered } from './observationCoverage.ts';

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
])('"%s" is in "%s"', (fact, draft) => {
  expect(isPlanObservationCovered(fact, draft)).toBe(true);
});

test.each([
  ['The plan costs $49', 'Check that Pro is offered for $499'],
  ['The plan costs $49', 'Check that Pro is offered for $49.50'],
  ['The quantity is 5', 'Set Quantity to 15'],
  ['The size is M', 'Select a medium size'],
  ['Checkout asks for a phone number', 'Go to the checkout'],
])('"%s" is not in "%s"', (fact, draft) => {
  expect(isPlanObservationCovered(fact, draft)).toBe(false);
});

test('a plan needs the facts that still hold, in its own texts', async () => {
  const { runtime, session, call } = newExplorer();
  const note = (fact: string, purpose = 'include_in_plan', replaces: string[] = []) =>
    call('log_observation', { decision: 'capture', observations: [{ fact, purpose, replaces }] });
  await note('The total is "$10"');
  await note('The customer is called "Annab"');
  await note('The badge says "criteria"');
  await note('The total is now different', 'context_only', ['The total is "$10"']);
  const steps = [
    { type: 'action' as const, text: 'Enter Anna{{unique}} as the name' },
    { type: 'verify' as const, text: 'Look', criteria: [{ check: 'The order is there' }] },
  ];
  const context = { session, turnTimestamp: 1 };
  expect(findMissingPlanObservations(runtime, context, { steps })).toEqual(['The badge says "criteria"']);
});
