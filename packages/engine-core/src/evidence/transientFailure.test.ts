/*
 * Plays short runs of a browser agent against the retry decision for failures that may come from
 * the network rather than the application. Small builders make the two halves such a failure
 * needs, an own server that fails and something that got stuck over it. The reporter then hands
 * them to the decision, whose state carries over from one report to the next. The later tables try
 * the parts without that state: which events point to the environment, and which claims and errors
 * fit a stall.
 */
import { expect, test } from 'vitest';
import type { EvidenceAction } from '../contracts/loop.ts';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import {
  createTransientEnvRetryState,
  decideTransientEnvRetry,
  type FailureReport,
  hasEnvironmentSignature,
  isTransientEnvironmentFailure,
} from './transientFailure.ts';

const APP = 'https://shop.test/orders';

const action = (timestamp: number, rest: Partial<EvidenceAction>): EvidenceAction => ({
  timestamp,
  toolName: 'click_at',
  url: APP,
  ...rest,
});
const write = (url: string, status: number) => ({ method: 'POST', url, status, durationMs: 9 });
const failed = (url: string, error: string) => ({ method: 'GET', url, error });

/**
 * A failing server alone is not yet a transient failure, as this action has no error and so
 * nothing stalled. The default of 503 counts on a first and on a second try, whereas 500 counts on
 * the first only.
 */
const refused = (at: number, status = 503) =>
  action(at, { events: { recentWrites: [write('https://api.shop.test/orders', status)] } });
/**
 * Supplies the stall. Being a wait, it never counts as a second try, however late it comes.
 */
const waitedInVain = (at: number) => action(at, { toolName: 'wait_for_text', status: 'error' });

/**
 * All reports of one reporter share a state, so the order of calls within a test matters. Fields
 * in the last argument override the defaults.
 */
function reporter() {
  const state = createTransientEnvRetryState();
  return (stepIndex: number, now: number, evidenceActions: EvidenceAction[], rest?: Partial<FailureReport>) =>
    decideTransientEnvRetry(state, {
      ...{ enabled: true, stepIndex, now, evidenceActions, claimText: 'The order is not saved' },
      ...rest,
    });
}

test('a failure of the environment counts only once it came again', () => {
  const report = reporter();
  const first = [refused(1), waitedInVain(2)];
  // Switched off, the decision returns before it touches the state, so the same report on the next
  // line is still the first one.
  expect(report(3, 10, first, { enabled: false })).toEqual({ kind: 'inactive' });
  expect(report(3, 10, first)).toEqual({ kind: 'bounce' });

  // Nothing was tried since, waiting aside.
  expect(report(3, 20, [...first, waitedInVain(15)])).toMatchObject({
    accounting: { attempts: 1 },
    appendSentence: 'Environment degraded — not retried.',
  });
  // Both are later than 10, the time of the bounced report, and the click among them makes this a
  // second try. The digests therefore split exactly into these two lists.
  const second = [refused(21), waitedInVain(22)];
  expect(report(3, 30, [...first, ...second], { modelCategory: 'logical' })).toEqual({
    kind: 'passthrough',
    accounting: {
      attempts: 2,
      attemptTimestamps: [10, 30],
      attemptDigests: [first, second],
      originalCategory: 'logical',
    },
    appendSentence: 'Reproduced on retry — 2 attempts.',
  });
  // Whoever has tried again already need not do so a third time.
  expect(report(4, 30, [refused(1), refused(3), waitedInVain(4)])).toMatchObject({
    accounting: { attempts: 2 },
  });
  // The repeated click is found for 500 as well, but what follows the first one must then reach
  // 502 to be blamed on the environment.
  expect(report(4, 30, [refused(1, 500), refused(3, 500), waitedInVain(4)])).toEqual({ kind: 'inactive' });
  // The second try got through, so what is still wrong is the application's.
  expect(report(3, 40, [...first, action(35, {})])).toEqual({ kind: 'inactive' });
});

test('a server that fails in its own program the second time, too, has a defect', () => {
  const report = reporter();
  const first = [refused(1, 500), waitedInVain(2)];
  expect(report(1, 10, first).kind).toBe('bounce');
  expect(report(1, 20, [...first, refused(11, 500), waitedInVain(12)]).kind).toBe('inactive');
});

test('a run gets two second tries', () => {
  const report = reporter();
  const evidence = [refused(1), waitedInVain(2)];
  expect([3, 5].map(step => report(step, 10, evidence).kind)).toEqual(['bounce', 'bounce']);
  // The evidence holds a single refused click, so there is no earlier try to find in it, and with
  // both tries spent on steps 3 and 5 the failure is filed at once.
  expect(report(7, 20, evidence)).toMatchObject({
    accounting: { attempts: 1, notRetriedReason: 'budget_exhausted' },
    appendSentence: 'Environment degraded — not retried (budget exhausted).',
  });
});

// Each row's events happen on a page of shop.test, which makes that domain the application's own.
// The domain shop-api.test becomes its own only through the write answered with 201, while a write
// with status 0 got no answer and does not vouch for ads.test.
test.each<[isEnvironment: boolean, what: string, events: EvidenceAction['events']]>([
  [true, 'a failed request', { failedRequests: [failed('https://api.shop.test/a', 'net::ERR_FAILED')] }],
  [false, 'an ad blocker', { failedRequests: [failed(`${APP}/ad`, 'net::ERR_BLOCKED_BY_CLIENT')] }],
  [false, 'another company', { failedRequests: [failed('https://ads.test/a', 'net::ERR_FAILED')] }],
  [
    false,
    'a tracker that is blocked',
    {
      failedRequests: [failed('https://ads.test/a', 'net::ERR_NAME_NOT_RESOLVED')],
      recentWrites: [write('https://ads.test/a', 0)],
    },
  ],
  [
    true,
    'a server under another name',
    {
      failedRequests: [failed('https://shop-api.test/a', 'net::ERR_TIMED_OUT')],
      recentWrites: [write('https://shop-api.test/b', 201)],
    },
  ],
  [true, 'a refused origin', { consoleErrors: [{ text: `Access to ${APP} blocked by CORS policy` }] }],
  [false, 'an error in a script', { pageErrors: [{ name: 'TypeError', message: `x is undefined, ${APP}` }] }],
])('the environment failed: %s, for %s', (isEnvironment, _, events) => {
  expect(hasEnvironmentSignature([action(1, { events })])).toBe(isEnvironment);
});

// The refused write is there in every row, so only the stall and the claim decide. For "expected
// to be 10.50 but showed 12.00" the text after "but" names a value, hence a defect; after "but the
// page shows a spinner" it tells of no answer, hence a stall.
test.each<[isTransient: boolean, claim: string, error: string]>([
  [true, 'The order is not saved', 'click: Timeout 5000ms exceeded'],
  [true, 'The order is not saved', 'The page did not respond'],
  [false, 'The order is not saved', 'The element has changed'],
  [false, 'The total was expected to be 10.50 but showed 12.00', 'Timed out'],
  [false, 'The total shows 12 instead of 10', 'Timed out'],
  [true, 'Expected the order to be saved, but the page shows a spinner for ever', 'Timed out'],
  [true, 'A spinner is shown instead of the orders', 'Timed out'],
])('transient: %s, for "%s" with "%s"', (isTransient, claim, error) => {
  expect(isTransientEnvironmentFailure(claim, [refused(1), action(2, { error })])).toBe(isTransient);
});

// The refused write and the stall come first in the check, and without them the patterns for the
// claim would not run at all. In the second case the words "still" and "network" start a match
// that the long text then has to continue.
testHostileTexts({
  'isTransientEnvironmentFailure of a long claim': text =>
    isTransientEnvironmentFailure(`Expected ${text}`, [refused(1), waitedInVain(2)]),
  'isTransientEnvironmentFailure of long errors': text =>
    isTransientEnvironmentFailure('', [
      action(1, { error: `still ${text}`, events: { consoleErrors: [{ text: `network ${text}` }] } }),
      refused(2),
    ]),
});
