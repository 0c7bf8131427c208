/*
 * Pins down the wording of three helpers: labels for an agent's actions, line breaks in numbered
 * lists, and the summary of an issue's evidence.
 */
import type { IssueEvidence } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { actionLabel } from './actionLabel.ts';
import { summarizeEvidence } from './issueEvidence.ts';
import { spaceNumberedItems } from './messageText.ts';

// Typed text of 40 characters stays whole, while 45 are cut to 39 and an ellipsis, which makes 40
// again. The name `constructor` must come out as itself, not as what a plain object inherits under
// that key.
test.each([
  ['type_text_at', { text: 'x'.repeat(40) }, `Type '${'x'.repeat(40)}'`],
  ['type_text_at', { text: 'x'.repeat(45) }, `Type '${'x'.repeat(39)}…'`],
  ['navigate', { url: 'https://shop.test/a/b?c=1' }, 'Navigate to /a/b'],
  ['navigate', { url: '/login' }, 'Navigate to /login'],
  ['wait', { seconds: 0 }, 'Wait'],
  ['wait_for_element', undefined, 'wait for element'],
  ['constructor', {}, 'constructor'],
])('%s with %o reads "%s"', (name, args, label) => {
  expect(actionLabel(name, args)).toBe(label);
});

// A row with one text expects it back unchanged, because `shown` defaults to `text`.
test.each([
  ['Steps: 1. Open 2. Click\n3. Wait 3.5 s', 'Steps:\n\n1. Open\n\n2. Click\n3. Wait 3.5 s'],
  ['**Steps:** 1. Open', '**Steps:**\n\n1. Open'],
  ['The total is 59. That is right.'],
  ['Only one hit, as in version 1. That is right.'],
  ['Geliefert wird am 1. Mai oder am 2. Juni.'],
  ['```\nreturn f(x) + 1. * y; // 2. try\n```'],
  ['### 1. Checkout'],
  ['| 1. Open | passed |'],
  ['- Cart\n  1. Open\n  2. Empty it\n- 1. Close'],
])('a list written in one line becomes a list, and nothing else does: %j', (text, shown = text) => {
  expect(spaceNumberedItems(text)).toBe(shown);
});

test('evidence counts what went wrong and nothing else', () => {
  const write = (status: number) => ({ method: 'POST', url: '/', status, durationMs: 1 });
  const evidence = {
    actions: [
      { events: { recentWrites: [write(500), write(204)], consoleErrors: [{ text: 'a' }] } },
      { events: { recentWrites: [write(404)], pageErrors: [{}, {}, {}] } },
      {},
    ],
  } as unknown as IssueEvidence;
  // The 204 is left out, errors are added up across actions, and an action without events adds
  // nothing.
  expect(summarizeEvidence(evidence)).toBe('2× HTTP 500, 404 · 1 console error · 3 page errors');
  expect(summarizeEvidence(undefined)).toBe('');
});
