/*
 * Tries the helpers that compare texts of a plan with what a run, a page or a model says. Most
 * tests are tables of short phrases with the expected answer, where near misses matter as much as
 * hits. Two others cover the summary of a blocked run and the reading of a model's one-word
 * answer, and the last block passes several helpers to a shared fixture.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { findNamedControl } from './controlNames.ts';
import { classifyRunnerMessage } from './messageIntent.ts';
import { groundingValueForCriterion } from './observedValues.ts';
import { citesPin } from './pinnedValues.ts';
import { resolveSavedPlanInitialUrl } from './planAddresses.ts';
import { waitLiteralAuthoredOnStep } from './planLiterals.ts';
import { quotedControlsForStep } from './stepControls.ts';
import { buildBlockedSummary } from './unfinishedRuns.ts';
import { pageSnapshotMatchesVerifyStep, verifyWaitTargetMatchesOracle } from './verifySteps.ts';

/**
 * Without checks the step gets an empty `criteria` list, so its text alone has to decide.
 */
const verify = (text: string, ...checks: string[]): PlanStep => ({
  type: 'verify',
  text,
  criteria: checks.map(check => ({ check })),
});

// The quoted part is what counts: the target may say more than it, and an amount may be written in
// another format. "ok" is only a piece of "Looks ok", and the last row quotes nothing, so neither
// is accepted.
test.each([
  ['Welcome back, Anna', 'Verify the greeting “Welcome back”', true],
  ['Total: €435.00', 'The total is "435,00 €"', true],
  ['OK', 'Verify "OK"', true],
  ['ok', 'Verify "Looks ok"', false],
  ['Order placed', 'The order is placed', false],
])('who waits for "%s" checks "%s": %s', (target, text, isMeant) => {
  expect(verifyWaitTargetMatchesOracle(target, verify(text))).toBe(isMeant);
});

test.each([
  ['Verify the error “enter a valid address” at "Email"', true],
  ['Verify the error "Card declined" at "Email"', false],
  ['Verify the field "Email"', false],
])('the page after an action speaks for "%s": %s', (text, isShown) => {
  // The page holds both the field and the message, so the row about the field "Email" shows that
  // finding a quoted control is not enough.
  const page = '- textbox "Email"\n- text: Enter a valid address.';
  expect(pageSnapshotMatchesVerifyStep(page, verify(text))).toBe(isShown);
});

test('a text is the plan’s own where it stands there in whole words', () => {
  const steps = [verify('Check the cart', 'It says "Order placed"')];
  // The words stand in the check and not in the step's text, so this also covers the criteria. The
  // exclamation mark does not count.
  expect(waitLiteralAuthoredOnStep(steps[0], 'Order placed!')).toBe(true);
  // Fails before the plan is searched: a single word needs at least 4 characters, and this one has
  // 3.
  expect(waitLiteralAuthoredOnStep(steps[0], 'art')).toBe(false);
});

test('a blocked run says how far it came, and that it did not pass', () => {
  const steps = ['Open', 'Pay'].map((text): PlanStep => ({ type: 'action', text }));
  // `currentStep` counts from 1: with 2 of two steps, the summary says 2/2 and names "Pay". The
  // blanks around `detail` must be gone.
  const summary = buildBlockedSummary({ reason: 'slow_site', steps, currentStep: 2, detail: ' No answer. ' });
  expect(summary).toMatch(/verdict\. No answer\. 2\/2 steps reached; .* 2 \("Pay"\)\. This is NOT a pass/);
});

test.each([
  ['edit', 'edit'],
  ['"Explore"', 'explore'],
  ['I cannot say', 'explore'],
  [undefined, 'explore'],
])('the answer %s about a message means %s', async (text, intent) => {
  // A row without a text makes the call itself fail, which has to end in "explore" just like an
  // answer that cannot be read.
  const model = fakeModel(async () => {
    if (!text) throw new Error('Overloaded');
    return modelAnswer([{ type: 'text', text }]);
  });
  expect(await classifyRunnerMessage('Drop step 2', [verify('Check')], { model })).toBe(intent);
});

// Each entry turns a helper into a function of one text and puts that text where it could disturb
// the matching, such as on both sides of a quoted name.
testHostileTexts({
  quotedControlsForStep: text => quotedControlsForStep(`Click ${text} "Save" ${text}`),
  findNamedControl: text => findNamedControl({ expected: [], forbidden: [text], mentioned: ['a'] }, text),
  verifyWaitTargetMatchesOracle: text => verifyWaitTargetMatchesOracle(text, verify(`"Saved" ${text}`)),
  resolveSavedPlanInitialUrl: text =>
    resolveSavedPlanInitialUrl(text, { steps: [{ type: 'setup', text: `Open ${text}` }] }),
  citesPin: text => citesPin({ check: 'a', expectedValue: 'a 7' }, { passed: true, note: text }, 1, text),
  groundingValueForCriterion: text => groundingValueForCriterion({ check: text }, { note: `"a" ${text}` }, 1),
});
