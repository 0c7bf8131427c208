/*
 * Checks when a later run of a saved plan, started outside this chat, lifts an earlier failure on
 * production. Each case stores both runs, then asks about a release and has something else tested,
 * since the written answer and the findings card must come to the same result.
 */
import type { TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { newCoordinator, say } from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

const [PRODUCTION, STAGING, PREVIEW] = [
  'https://shop.test',
  'https://staging.shop.test',
  'https://pr-5.shop.test',
];

// Columns: how the case reads, what differs in the later run, the address this chat tests, and
// whether the failure still stands.
test.each<[string, Partial<TestPlanV2Run>, string, boolean]>([
  ['has passed there since', {}, PRODUCTION, false],
  ['has passed on staging since', { place: STAGING }, PRODUCTION, true],
  ['has passed on staging since, where this chat tests', { place: STAGING }, STAGING, false],
  ['has passed on a preview since, and this chat tests on staging', { place: PREVIEW }, STAGING, true],
  ['has passed in the size of a phone since', { layout: 'mobile' }, PRODUCTION, true],
  ['was stopped since', { status: 'cancelled' }, PRODUCTION, true],
  ['has come to no verdict since', { status: 'error' }, PRODUCTION, true],
  ['had begun to pass before that, and ended after it', { createdAt: 0, endedAt: 50 }, PRODUCTION, true],
])('a plan that has failed on production %s: card and answer agree', async (_, later, home, isFailing) => {
  const chat = newCoordinator({
    config: { initialUrl: home },
    // Only the prompt that wants one token gets a fixed reply here, chosen by the user's message
    // in it.
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('Can we release?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_TASK_SPECIFIC')
        : undefined,
  });
  const { plans, runs, messages } = chat.store;
  const steps = [{ type: 'setup', text: `Open ${PRODUCTION}` }];
  plans.set('p', { id: 'p', projectId: 'p1', title: 'Pay', steps } as TestPlanRecord);
  // A session id without a colon cannot begin with this chat's id and a colon, so both runs count
  // as run elsewhere.
  const run = { testPlanId: 'p', sessionId: 'page', place: PRODUCTION, layout: 'big_laptop' };
  const failed = { ...run, id: 'r0', status: 'failed', createdAt: 1, endedAt: 10 };
  runs.set('r0', failed as TestPlanV2Run);
  // `later` is spread last and so overrides the defaults. By default the pass begins at 20, after
  // the failure that began at 1 and ended at 10; with `createdAt: 0` it began before it and lifts
  // nothing, though it ended at 50.
  runs.set('r1', { ...run, id: 'r1', status: 'passed', createdAt: 20, ...later } as TestPlanV2Run);
  await chat.runtime.sendMessage(chat.session, 'Can we release?');
  expect(messages.at(-1)?.text?.includes('1 failed (Pay)')).toBe(isFailing);
  await chat.runtime.sendMessage(chat.session, 'Test the search');
  expect(findingsIn(chat)[0]?.data.verdict.recommendation).toBe(isFailing ? 'conditional_ship' : 'ship');
});
