/*
 * Checks when a periodic evaluation starts and what becomes of a verdict that arrives late. A
 * helper starts an evaluation whose promise the test settles by hand, so that actions, progress or
 * a loop reset can be slipped in between the question and the answer. The outcome is read from the
 * pending and resolved fields of the loop guards.
 */
import { expect, test } from 'vitest';
import type { SupervisorVerdict } from '../contracts/guards.ts';
import { inIteration, newJudgedAgent } from './judgedAgent.fixture.ts';
import { maybeStartSupervisorEvaluation } from './periodicSupervisor.ts';

/** An agent after six iterations, whose judge answers when the test lets it. */
function judgedInIterationSix() {
  const agent = newJudgedAgent();
  agent.act('navigate', 'click_at', 'type_text_at');
  const { promise, resolve, reject } = Promise.withResolvers<SupervisorVerdict>();
  agent.judge.evaluate = () => promise;
  maybeStartSupervisorEvaluation(agent.host, inIteration(6));
  const { loopGuards } = agent.host;
  // Taken now, because the field is cleared once the evaluation settles. Awaiting this promise
  // covers that clean-up too.
  const evaluation = loopGuards.pendingSupervisorVerdict;
  return { ...agent, loopGuards, evaluation, answer: resolve, fail: reject };
}

const redirect: SupervisorVerdict = { action: 'redirect', message: 'Open the cart.' };
const block: SupervisorVerdict = { action: 'block', reason: 'Agent is stuck.' };

// Iteration 3 is a multiple of 3 but below the minimum of 5, and 8 is no multiple. Iteration 9 is
// due, but only two of its five actions are substantive and three are needed.
test.each([
  ['not before the sixth iteration', 3, ['click_at', 'click_at', 'click_at'], false],
  ['at the sixth iteration', 6, ['click_at', 'click_at', 'click_at'], true],
  ['not between two evaluations', 8, ['click_at', 'click_at', 'click_at'], false],
  ['not while the agent only looks', 9, ['click_at', 'click_at', 'wait', 'screenshot', 'wait'], false],
])('the supervisor looks at the agent %s', async (_when, iteration, actions, starts) => {
  const { host, act } = newJudgedAgent();
  act(...actions);
  maybeStartSupervisorEvaluation(host, inIteration(iteration));
  expect(host.loopGuards.pendingSupervisorVerdict !== null).toBe(starts);
});

test.each([
  ['a correction still counts after another action', redirect, 'action', redirect],
  ['a block does not', block, 'action', null],
  ['nothing counts once the agent got ahead', redirect, 'milestone', null],
] as const)('%s', async (_rule, verdict, meanwhile, kept) => {
  const { loopGuards, evaluation, answer, act, sinkEvents } = judgedInIterationSix();
  if (meanwhile === 'action') act('click_at');
  else loopGuards.supervisorVerdictFreshness.recordProgress();
  // The evidence was captured synchronously when the evaluation started, so whatever happened
  // meanwhile counts as newer.
  answer(verdict);
  await evaluation;
  expect(loopGuards.resolvedSupervisorVerdict).toEqual(kept);
  expect(loopGuards.pendingSupervisorVerdict).toBeNull();
  expect(sinkEvents.map(event => 'event' in event && event.event)).toEqual(
    kept ? [] : ['supervisor_verdict_stale'],
  );
});

test('a verdict on an earlier loop changes nothing in the next one', async () => {
  const { host, loopGuards, evaluation, answer, act, judge } = judgedInIterationSix();
  loopGuards.resetForLoop();
  act('navigate', 'click_at', 'type_text_at');
  // Never settles, which keeps the second evaluation in flight while the first one ends.
  judge.evaluate = () => new Promise(() => {});
  maybeStartSupervisorEvaluation(host, inIteration(6));
  const current = loopGuards.pendingSupervisorVerdict;
  answer(redirect);
  await evaluation;
  expect(current).not.toBeNull();
  // Compared by identity: the clean-up of the old evaluation may clear only its own promise.
  expect(loopGuards.pendingSupervisorVerdict).toBe(current);
  expect(loopGuards.resolvedSupervisorVerdict).toBeNull();
});

test('a failed evaluation makes room for the next one', async () => {
  const { loopGuards, evaluation, fail } = judgedInIterationSix();
  fail(new Error('offline'));
  // The error is caught inside the evaluation, so this resolves instead of throwing.
  await evaluation;
  expect(loopGuards.pendingSupervisorVerdict).toBeNull();
  expect(loopGuards.resolvedSupervisorVerdict).toBeNull();
});
