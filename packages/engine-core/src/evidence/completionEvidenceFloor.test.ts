/*
 * Exercises the evidence floor from both ends. The first table checks which objectives count as
 * reading a value and how that value is named. The others run reported values against one page
 * fixture through `decide`, which varies the value, the page text and its provenance.
 */
import { expect, test } from 'vitest';
import {
  decideCompletionEvidenceFloor,
  recognizeEvidenceBearingObjective,
} from './completionEvidenceFloor.ts';

test.each([
  ['Find the order number on the confirmation page', 'order number'],
  ['What is the total?', 'total'],
  ['Find the invoice number and total amount', 'invoice number'],
  ['Look up the IBAN', 'iban'],
  ['Copy the status code', undefined],
  ['Read the error message', undefined],
  ['Open the settings page', undefined],
])('"%s" asks for %s', (objective, target) => {
  expect(recognizeEvidenceBearingObjective(objective)).toBe(target);
});

const page = `- heading "Thank you for your purchase"
- paragraph: Your order
- strong: AB
- strong: "991234"
- text: Total $1,250.00, статус Оплачен.`;
const decide = (value: string, text = page, provenance = 'runtime_observed') =>
  decideCompletionEvidenceFloor({
    objectiveText: 'Find the order number',
    reportStatus: 'completed',
    evidence: [{ provenance, text }],
    extractedValues: value ? [{ descriptor: '', value }] : [],
  }).decision;

// "1250" has four characters, too few for the search without blanks, so the page lookup has to
// match it to "$1,250.00". "AB991234" is spread over two nodes and has exactly the eight
// characters which that search needs.
test.each([
  ['AB991234', 'pass'],
  ['1250', 'pass'],
  ['Оплачен', 'pass'],
  ['AB991235', 'demote'],
  ['250', 'demote'],
  ['', 'shadow_only'],
])('the value "%s": %s', (value, decision) => {
  expect(decide(value)).toBe(decision);
});

test('little evidence proves nothing, and an account of the agent is none', () => {
  // "Order 78" has 8 characters of the 40 required, so the absence of 77 is not held against the
  // agent.
  expect(decide('77', 'Order 78')).toBe('abstain');
  expect(decide('AB991234', page, 'model_asserted')).toBe('abstain');
});
