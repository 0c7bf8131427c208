import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { findNamedControl } from './controlNames.ts';
import { classifyRunnerMessage } from './messageIntent.ts';
import { groundingValueForCriterion } from './observedValues.ts';
import { substantiatePinnedCriterion } from './pinnedValues.ts';
import { resolveSavedPlanInitialUrl } from './planAddresses.ts';
import { locatePlanLiteralMatch, waitLiteralAuthoredOnStep } from './planLiterals.ts';
import { findMissingRunMemoryReadReferences } from './runMemory.ts';
import { quotedControlsForStep } from './stepControls.ts';
import { buildBlockedSummary } from './unfinishedRuns.ts';
import { pageSnapshotMatchesVerifyStep, verifyWaitTargetMatchesOracle } from './verifySteps.ts';

const verify = (text: string, ...checks: string[]): PlanStep => ({
  type: 'verify',
  text,
  criteria: checks.map(check => ({ check })),
});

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
  const page = '- textbox "Email"\n- text: Enter a valid address.';
  expect(pageSnapshotMatchesVerifyStep(page, verify(text))).toBe(isShown);
});

test('a text is the plan’s own where it stands there in whole words', () => {
  const steps = [verify('Check the art', 'It says "Order placed"'), verify('Check the cart')];
  const plan = { title: 'Buy art', steps };
  expect(locatePlanLiteralMatch(plan, 'order PLACED', 2)).toBe('step_1:criterion_1:check');
  expect(locatePlanLiteralMatch(plan, 'order placed', 1)).toBe('plan_document');
  expect(locatePlanLiteralMatch(plan, 'art', 1)).toBe('title');
  expect(locatePlanLiteralMatch(plan, 'car', 1)).toBeUndefined();
  expect(waitLiteralAuthoredOnStep(steps[0], 'Order placed!')).toBe(true);
  expect(waitLiteralAuthoredOnStep(steps[0], 'art')).toBe(false);
});

test.each<[texts: string[], missing: string[]]>([
  [['Open the order from memory key “order” and save its total to memory key "total"'], ['order']],
  [['Save the number to run memory key "order"', 'Use memory key "order"'], []],
  [['Remember the number as "order"', 'Use memory key "order"'], []],
  [['Save the number to memory key "order", then use memory key "order"'], []],
  [['Use memory key "order"', 'Save the number to memory key "order"'], ['order']],
  [['Type the values of memory key "a" and memory key "given"'], ['a']],
])('%j lacks %j', (texts, missing) => {
  const steps = texts.map((text): PlanStep => ({ type: 'action', text }));
  const found = findMissingRunMemoryReadReferences(steps, new Map([['given', '1']]));
  expect(found.map(({ key }) => key)).toEqual(missing);
});

test('a blocked run says how far it came, and that it did not pass', () => {
  const steps = ['Open', 'Pay'].map((text): PlanStep => ({ type: 'action', text }));
  const summary = buildBlockedSummary({ reason: 'slow_site', steps, currentStep: 2, detail: ' No answer. ' });
  expect(summary).toMatch(/verdict\. No answer\. 2\/2 steps reached; .* 2 \("Pay"\)\. This is NOT a pass/);
});

test.each([
  ['edit', 'edit'],
  ['"Explore"', 'explore'],
  ['I cannot say', 'explore'],
  [undefined, 'explore'],
])('the answer %s about a message means %s', async (text, intent) => {
  const model = fakeModel(async () => {
    if (!text) throw new Error('Overloaded');
    return modelAnswer([{ type: 'text', text }]);
  });
  expect(await classifyRunnerMessage('Drop step 2', [verify('Check')], { model })).toBe(intent);
});

const action = (text: string): PlanStep => ({ type: 'action', text });
testHostileTexts({
  quotedControlsForStep: text => quotedControlsForStep(`Click ${text} "Save" ${text}`),
  findNamedControl: text => findNamedControl({ expected: [], forbidden: [text], mentioned: ['a'] }, text),
  verifyWaitTargetMatchesOracle: text => verifyWaitTargetMatchesOracle(text, verify(`"Saved" ${text}`)),
  resolveSavedPlanInitialUrl: text =>
    resolveSavedPlanInitialUrl(text, { steps: [{ type: 'setup', text: `Open ${text}` }] }),
  findMissingRunMemoryReadReferences: text =>
    findMissingRunMemoryReadReferences([action(`Save ${text} to memory key "${text}`)], new Map()),
  substantiatePinnedCriterion: text =>
    substantiatePinnedCriterion({ check: 'a', expectedValue: 'a 7' }, { passed: true, note: text }, 1, text),
  groundingValueForCriterion: text => groundingValueForCriterion({ check: text }, { note: `"a" ${text}` }, 1),
});
