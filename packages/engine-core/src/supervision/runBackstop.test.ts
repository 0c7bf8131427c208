/*
 * Follows the backstop from its numeric rule through the judge's answer to the message that the
 * user reads. Fixed measurements and a ready-made termination go in, while a fake agent keeps what
 * the judge was asked and what was posted.
 */
import { expect, test } from 'vitest';
import type { RunBackstopTermination } from '../contracts/guards.ts';
import { inIteration, newJudgedAgent } from './judgedAgent.fixture.ts';
import {
  consultRunBackstopJudge,
  DEFAULT_RUN_BACKSTOP_THRESHOLDS,
  decideBackstopAction,
  evaluateRunBackstop,
  extendedThresholds,
  handleRunBackstop,
} from './runBackstop.ts';

/**
 * Below every default ceiling, so that a case trips only what it overrides.
 */
const usual = { elapsedMs: 60_000, iteration: 20, cumulativeTokens: 100_000 };
/**
 * Twenty seconds round to 0 minutes, so the "~1 min" expected further down also covers the minimum
 * that is told.
 */
const tripped: RunBackstopTermination = {
  kind: 'terminate',
  ceiling: 'iterations',
  ...usual,
  elapsedMs: 20_000,
  iteration: 201,
};

// One extension doubles the limits and two triple them: 201 is within 400, but 601 exceeds 600.
// Tokens trip at equality, iterations only beyond it. When everything is exceeded, the wall clock
// is named because it is compared first.
test.each([
  ['the last iteration allowed', { iteration: 200 }, 0, undefined],
  ['one iteration more', { iteration: 201 }, 0, 'iterations'],
  ['the same after an extension', { iteration: 201 }, 1, undefined],
  ['the end of two extensions', { iteration: 601 }, 2, 'iterations'],
  ['too many tokens', { cumulativeTokens: 6_000_000 }, 0, 'cumulative_tokens'],
  ['everything at once', { elapsedMs: 720_000, iteration: 999, cumulativeTokens: 9e9 }, 0, 'wall_clock'],
])('%s', (_case, excess, extensions, ceiling) => {
  const thresholds = extendedThresholds(DEFAULT_RUN_BACKSTOP_THRESHOLDS, extensions);
  const decision = evaluateRunBackstop({ ...usual, ...excess }, thresholds);
  expect(decision).toMatchObject(ceiling ? { kind: 'terminate', ceiling } : { kind: 'proceed' });
});

// Each row holds the judge's outcome, the verdict read from it and the resulting action, or the
// reason if the run is terminated. A timeout is no opinion on the run and ends as `no_judge`.
test.each([
  [{ decision: 'continue', progress: null }, 'progressing', 'extend'],
  [{ decision: 'keep_block', reason: 'wrap_up', progress: null }, 'finished', 'wrap_up'],
  [{ decision: 'keep_block', reason: 'block', progress: null }, 'wandering', 'wander'],
  [{ decision: 'keep_block', reason: 'timeout', progress: null }, 'unavailable', 'no_judge'],
] as const)('the judge decides whether a long run is extended: %j', async (outcome, verdict, result) => {
  const { host, judge, consults } = newJudgedAgent();
  host.loopGuards.findings.push('The total is wrong');
  judge.beforeStop = async () => outcome;
  const given = await consultRunBackstopJudge(host, tripped, inIteration(201));
  expect(given).toBe(verdict);
  expect(consults[0]?.[3]).toContain('"The total is wrong"');
  const action = decideBackstopAction(given, 0);
  expect(action.action === 'terminate' ? action.reason : action.action).toBe(result);
  // With both extensions used up, the cap outweighs any verdict, even that of a progressing run.
  expect(decideBackstopAction(given, 2)).toEqual({ action: 'terminate', reason: 'ceiling_cap' });
});

test('without a judge a long run is not extended', async () => {
  const { host } = newJudgedAgent();
  host.baseDeps.supervisorService = undefined;
  expect(await consultRunBackstopJudge(host, tripped, inIteration(201))).toBe('unavailable');
});

test('the user reads what the agent tried last and how to go on', async () => {
  const { host, act, messages } = newJudgedAgent();
  // Read from the end, the four latest different actions are wait, click_at, type_text_at and
  // scroll_at. The earlier click_at is a duplicate, and navigate no longer fits.
  act('navigate', 'scroll_at', 'click_at', 'type_text_at', 'click_at', 'wait');
  expect(await handleRunBackstop(host, tripped, ' Test the cart ', 'wander')).toBe(true);
  expect(messages[0]?.text).toBe(
    `Stopped: I don't seem to be getting closer to "Test the cart" after ~1 min / 201 steps. What I tried: scroll_at (Use scroll_at), type_text_at (Use type_text_at), click_at (Use click_at), wait (Use wait). Send a new message with a more specific target or expected result and I'll try again.`,
  );
});

test('a run that tried nothing yet still gets a whole sentence', async () => {
  const { host, messages } = newJudgedAgent();
  await handleRunBackstop(host, tripped);
  // An empty log yields a general phrase, so that nothing is left hanging after the colon.
  expect(messages[0]?.text).toContain('What I tried: a series of navigation and interaction steps. ');
});
