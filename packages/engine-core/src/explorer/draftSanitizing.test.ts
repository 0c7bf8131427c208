/*
 * Holds the rules for what is left of a plan, and of a list of broken controls, once the agent's
 * own writing has been cleaned. Drafts go through sanitizeDraftTestCase with one shared config,
 * while the later passes, withSavableSteps and compactStableFieldFillSteps, are given ready steps
 * directly. Most cases compare whole results, so a step that is lost, added or moved fails as
 * surely as a wrong text.
 */
import type { PlanStep, SessionConfig } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  compactStableFieldFillSteps,
  sanitizeDraftTestCase,
  sanitizeObservedControlMalfunctions,
  withSavableSteps,
} from './draftSanitizing.ts';

const draftOf = (...texts: string[]) => ({ steps: texts.map(text => ({ type: 'action', text })) });

// Only the first row changes: the folder, the digits and the hyphen go, and "offer.pdf" stays. The
// others expect remarks in brackets to come back word for word.
test.each<[written: string, saved: string]>([
  ['Upload /tmp/zorvanta-attachments/1712-offer.pdf', 'Upload offer.pdf'],
  ...[
    'Click "Apply" (filter is "In stock")',
    'Redeem the voucher (value used: SAVE10)',
    'Click "Edit" (the button is in the row of Ada)',
  ].map((text): [string, string] => [text, text]),
])('%s', (written, saved) => {
  // The callback runs after the whole module is evaluated, so it can use config although that
  // constant is declared further down.
  expect(sanitizeDraftTestCase(draftOf(written), config)?.steps[0]?.text).toBe(saved);
});

const config: SessionConfig = {
  model: 'test:model',
  screenWidth: 1,
  screenHeight: 1,
  testingEmailPolicy: {
    enabled: true,
    canonicalEmail: 'qa+k1@inbox.test',
    inboxEmail: 'qa@inbox.test',
    canCheckInbox: true,
    source: 'environment',
  },
};

// The address is found in text, typed input and checks, even where its case differs ("QA+k1"). The
// file list is dropped, and so is the criterion 7, as it is no record.
test('a plan keeps nothing that belongs to this run alone', () => {
  const written = {
    title: 'Sign-up',
    steps: [
      { type: 'action', text: 'Enter qa+k1@inbox.test', fileAssets: [{ storedPath: '/etc/passwd' }] },
      { type: 'action', text: 'Enter the given address', verbatimInput: 'qa+k1@inbox.test' },
      {
        type: 'verify',
        text: 'The account is shown (status is Active)',
        criteria: [
          { check: 'It shows qa+k1@inbox.test', strict: true, expectedValue: 'QA+k1@inbox.test' },
          7,
        ],
      },
    ],
  };
  // A deep copy, because a shallow one would share the nested steps and change along with them.
  const before = structuredClone(written);
  expect(sanitizeDraftTestCase(written, config)).toEqual({
    title: 'Sign-up',
    steps: [
      { type: 'action', text: 'Enter {{unique-email}}' },
      { type: 'action', text: 'Enter the given address', verbatimInput: '{{unique-email}}' },
      {
        type: 'verify',
        text: 'The account is shown (status is Active)',
        criteria: [{ check: 'It shows {{unique-email}}', strict: true, expectedValue: '{{unique-email}}' }],
      },
    ],
  });
  expect(written).toEqual(before);
});

test('a plan means the same when a model writes it as text, numbers as such and null for the rest', () => {
  const count = { check: 'The badge counts them', strict: true };
  const steps = (number: unknown) => [
    { type: 'action', text: 'Enter the quantity', verbatimInput: number },
    { type: 'verify', text: 'Look at the badge', criteria: [{ ...count, expectedValue: number }] },
  ];
  // sanitizeStep keeps typed input only if it is a string and passes authRole on as it is. So 3
  // has to become '3', and null has to go, before it runs, which is the work of asMeant.
  const written = steps(3).map(step => ({ ...step, authRole: null }));
  for (const draft of [{ steps: written }, JSON.stringify({ steps: written })]) {
    expect(sanitizeDraftTestCase(draft, config)?.steps).toEqual(steps('3'));
  }
});

test('what a click has to bring about gets a step that looks at it', () => {
  const pay: PlanStep = { type: 'action', text: 'Click "Pay"' };
  const criteria = [{ check: '"Paid" is shown', strict: true }];
  // One step becomes two: the action loses its criteria, and the check lends its words to the new
  // "verify" step.
  expect(withSavableSteps({ steps: [{ ...pay, criteria }] })?.steps).toEqual([
    pay,
    { type: 'verify', text: '"Paid" is shown', criteria },
  ]);
});

test('only fills of plain fields become one step', () => {
  const fill = (text: string, more: Partial<PlanStep> = {}): PlanStep => ({ type: 'action', text, ...more });
  const signIn = fill('Enter the user name', { authRole: 'login', credentialRole: 'admin' });
  // The first three form a group. "quantity" closes it, the name field then stands alone and stays
  // as written, and the last three hold more than a text, which joining would lose.
  const steps = [
    fill('Enter the first name field.'),
    fill('Type the comment field'),
    fill('Fill the username field'),
    fill('Enter 5 in the quantity field'),
    fill('Enter the name field'),
    signIn,
    signIn,
    fill('Enter the text', { verbatimInput: 'Hello' }),
  ];
  const joined = 'Fill in the form: the first name field; the comment field; the username field.';
  expect(compactStableFieldFillSteps(steps)).toEqual([fill(joined), ...steps.slice(3)]);
});

test('steps that try out a validation stay apart', () => {
  // The first two name the same field, so the second starts a new group. "invalid" and "press"
  // keep the other two out of any group.
  const steps: PlanStep[] = [
    "Enter 'ann' into the email field",
    "Fill the email field with 'ann@'",
    'Enter an invalid phone number into the phone field',
    'Type the name and press Enter',
  ].map(text => ({ type: 'action', text }));
  expect(compactStableFieldFillSteps(steps)).toEqual(steps);
});

test('broken controls are told shortly, and five of them', () => {
  const broken = { control: 'Send', expectedOutcome: 'A message is sent', observedOutcome: 'Nothing' };
  // The redacted name and the bare string are dropped before the limit of five applies, so they
  // take no places. 2.5 is no whole number: the entry stays, without its attempts.
  const written = [
    { ...broken, control: ' [REDACTED] ' },
    { ...broken, attempts: 2.5 },
    { ...broken, attempts: 2, control: 'x'.repeat(500) },
    'Send',
    ...Array(9).fill(broken),
  ];
  const read = sanitizeObservedControlMalfunctions(written);
  expect(read).toEqual([
    broken,
    { ...broken, attempts: 2, control: 'x'.repeat(120) },
    broken,
    broken,
    broken,
  ]);
  expect(sanitizeObservedControlMalfunctions('Send')).toEqual([]);
});
