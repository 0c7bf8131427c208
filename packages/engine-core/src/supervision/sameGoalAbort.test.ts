/*
 * Feeds the tracker one verdict at a time and checks at which redirect its answer turns from null
 * into an abort, and at which into a block.
 */
import { expect, test } from 'vitest';
import { SameGoalAbortTracker } from './sameGoalAbort.ts';

const redirect = (tracker: SameGoalAbortTracker, times: number) =>
  Array.from({ length: times }, () => tracker.observeVerdict('redirect'));
const sevenTimesNothing = Array(7).fill(null);

test('eight redirects in a row end the attempt, eight more end the run', () => {
  const tracker = new SameGoalAbortTracker();
  redirect(tracker, 7);
  expect(tracker.observeVerdict('continue')).toBeNull();
  expect(redirect(tracker, 8)).toEqual([...sevenTimesNothing, 'abort']);
  // Seven stay one short of the threshold. The wrap-up after them empties the row but keeps the
  // first strike, so the next full row is the second one and blocks.
  redirect(tracker, 7);
  tracker.observeVerdict('wrap_up');
  expect(redirect(tracker, 8)).toEqual([...sevenTimesNothing, 'block']);
});

test('progress forgives the first strike', () => {
  const tracker = new SameGoalAbortTracker();
  // The eighth of these twelve is the first strike and four more are pending. Without the
  // milestone, the fourth redirect after it would already block.
  redirect(tracker, 12);
  tracker.recordMilestone();
  expect(redirect(tracker, 8)).toEqual([...sevenTimesNothing, 'abort']);
});
