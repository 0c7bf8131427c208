// A saved plan that expects the opposite of what the user has called right.
import type { IssueRecord, PlanStep, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator/coordinator.fixture.ts';
import { allFine, explorer, findingsIn, turnWith } from '../coordinator/findings/card.fixture.ts';
import { HONEST_RUN, newRunner } from '../runner/runner.fixture.ts';
import { textOf } from '../runtime/runtime.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * Contradicts the check "Delivery costs 4.90" that the plans below hold. The page's address and
 * the status decide whether it applies to a run, so the table's rows vary these. The cast allows
 * for the fields left out.
 */
const dismissed = {
  ...{ id: 'free', projectId: 'p1', status: 'dismissed', title: 'Delivery costs nothing' },
  ...{ description: 'A cart of 60 is delivered for nothing.', severity: 'high', category: 'logical' },
  ...{ url: 'https://shop.test/cart', reproSteps: [], createdAt: 1, updatedAt: 9, detectedAt: 1 },
  ...{ dismissedAt: 9, detectedInSessionId: 'other' },
} as unknown as IssueRecord;

/**
 * A result of step 1 with a single criterion. It is strict, because only strict criteria that are
 * missed count as failures of their own.
 */
const checks = (check: string, passed: boolean) => ({
  ...{
    stepIndex: 1,
    status: passed ? 'passed' : 'failed',
    step: { type: 'verify', text: 'Look at the cart' },
  },
  criteriaResults: [{ check, strict: true, passed, note: 'It is 0.00' }],
});
const DELIVERY = checks('Delivery costs 4.90', false);

/** As a model does that reads well. */
const compare = (prompt: string, tool = '') => {
  // Recognises the comparison by words of its question in dismissedCauses.ts, so the two have to
  // change together. For any other prompt, undefined lets the caller answer in another way.
  if (!prompt.includes('has dismissed some reports')) return undefined;
  // Reads lines such as "[1] Expected: Delivery costs 4.90 Seen: It is 0.00". That one gives
  // failure 1 and dismissed 1, the number of the only report; "The total is 60" gives 0, which
  // means that no report explains it.
  const failures = Array.from(prompt.matchAll(/\[(\d+)\] Expected: (.*) Seen/g), ([, failure, expected]) => ({
    ...{ failure: Number(failure), difference: '' },
    dismissed: expected === 'Delivery costs 4.90' ? 1 : 0,
  }));
  return callTool(tool, { failures });
};

// Each row holds the end of the test's name, what differs in the dismissed issue, the step results
// and the recommendation expected. Only where the dismissed issue explains every failure, and no
// step was skipped, does the failed run leave it at "ship".
test.each<[string, Partial<IssueRecord>, object[], string]>([
  ['by nothing else', {}, [DELIVERY, checks('The total is right', true)], 'ship'],
  ['by something else, too', {}, [DELIVERY, checks('The total is 60', false)], 'conditional_ship'],
  ['and never got to its last step', {}, [DELIVERY, { stepIndex: 2, status: 'skipped' }], 'conditional_ship'],
  ['but it was dismissed on staging', { url: 'https://staging.shop.test/' }, [DELIVERY], 'conditional_ship'],
  [
    'and the user has opened it again',
    { status: 'pending', severity: 'low' },
    [DELIVERY],
    'conditional_ship',
  ],
])('a plan fails by what was dismissed since, %s', async (_, more, stepResults, headline) => {
  // The comparison goes first; a prompt that asks for exactly one token gets the answer that the
  // user wants a verdict.
  const chat = newCoordinator({
    question: (prompt, tool) =>
      compare(prompt, tool) ??
      (prompt.includes('exactly one token') ? say('CONVERSATION ASKS_FOR_VERDICT') : undefined),
  });
  const { issues, plans, runs } = chat.store;
  issues.set(dismissed.id, { ...dismissed, ...more });
  const steps = [{ text: 'Look at the cart', criteria: [{ check: 'Delivery costs 4.90' }] }];
  const plan = { id: 'p', title: 'Checkout', steps } as unknown as TestPlanRecord;
  plans.set('p', plan);
  const run = { id: 'r', testPlanId: 'p', sessionId: 'page', status: 'failed', createdAt: 2, updatedAt: 3 };
  runs.set('r', { ...run, place: 'https://shop.test', stepResults } as unknown as TestPlanV2Run);
  const { end, present } = await turnWith([explorer('Search')], chat);
  await present(allFine('Search'));
  await end();
  expect(findingsIn(chat)[0]!.data.verdict.recommendation).toBe(headline);

  chat.script(say('Yes.'));
  await chat.runtime.sendMessage(chat.session, 'Can we ship?');
  // The reply has to name the failed plan in every row, but tells of the outdated check only where
  // the dismissal explains the whole failure.
  const told = chat.store.messages.at(-1)?.text;
  // It has failed all the same.
  expect(told).toContain('1 failed (Checkout)');
  const offer = '"Delivery costs nothing": it still expects "Delivery costs 4.90"';
  expect(told?.includes(offer)).toBe(headline === 'ship');

  // The run and the issue stay stored as they were. Without steps the plan no longer expects the
  // delivery costs, so there is nothing left to tell the user about it.
  plans.set('p', { ...plan, steps: [] });
  chat.script(say('Yes.'));
  await chat.runtime.sendMessage(chat.session, 'And now?');
  expect(chat.store.messages.at(-1)?.text).not.toContain(offer);
});

test('a run tells by itself that it has failed by nothing but what was dismissed', async () => {
  const steps: PlanStep[] = [
    { type: 'action', text: 'Click "Brass lamp"' },
    { type: 'verify', text: 'Look at the price', criteria: [{ check: 'Delivery costs 4.90' }] },
  ];
  const { run, script, store } = newRunner({
    steps,
    question: ({ prompt, tools }) => compare(textOf(prompt), tools?.[0]?.name),
  });
  store.issues.set(dismissed.id, dismissed);
  // The agent calls its check just "Delivery". The cause expected below carries the plan's full
  // wording, and `compare` matches nothing else, so the text must come from criterion 1 of step 2
  // in the plan.
  const criteriaResults = [
    { stepIndex: 2, criterionIndex: 1, check: 'Delivery', passed: false, note: '0.00' },
  ];
  const stepResults = [
    { stepIndex: 1, status: 'passed', note: 'The lamp was opened.' },
    { stepIndex: 2, status: 'failed', criteriaResults },
  ];
  const end = { status: 'failed', summary: 'Delivery is free.', reflection: '', stepResults };
  // The first four answers of the honest run lead up to the end, which is replaced by one that
  // reports the failure.
  script([...HONEST_RUN.slice(0, 4), callTool('run_complete', end)]);
  // The cause is added to the result and does not turn the status into a pass.
  expect(await run()).toMatchObject({
    status: 'failed',
    dismissedCauses: [{ issueId: 'free', title: 'Delivery costs nothing', expected: 'Delivery costs 4.90' }],
  });
});
