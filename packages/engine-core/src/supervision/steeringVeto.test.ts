/*
 * Plays recorded calls, redirects and attempted calls against the veto tracker, and checks which
 * attempts get the supervisor's instruction back and which get null. Recording a call and asking
 * about one are separate steps: a ban covers what was recorded before the redirect, and it ages
 * only by what is recorded after it.
 */
import { expect, test } from 'vitest';
import { SteeringVetoTracker } from './steeringVeto.ts';

function redirectedAfter(...refs: string[]) {
  const tracker = new SteeringVetoTracker();
  for (const ref of refs) tracker.recordExecuted('click_at', { ref });
  tracker.recordRedirect('Open the cart.');
  return tracker;
}

test('a redirect forbids everything the agent was cycling through, three times in all', () => {
  // Seven clicks meet a window of six, so "old" has dropped out by the time of the redirect and
  // only a and b are banned.
  const tracker = redirectedAfter('old', 'a', 'b', 'a', 'b', 'a', 'b');
  expect(tracker.maybeVeto('click_at', { ref: 'c' })).toBeNull();
  expect(tracker.maybeVeto('click_at', { ref: 'old' })).toBeNull();
  // Refusals are counted for the whole ban and not for each target: a, b and a use up the three,
  // so the second b passes.
  const answers = ['a', 'b', 'a', 'b'].map(ref => tracker.maybeVeto('click_at', { ref }));
  expect(answers).toEqual(['Open the cart.', 'Open the cart.', 'Open the cart.', null]);
});

test('the ban ends after eight executed calls, scrolls included', () => {
  const tracker = redirectedAfter('a');
  // Scrolls are exempt and leave no fingerprint, yet each one ages the ban. Seven leave it
  // standing, and the click on b below is the eighth call that ends it.
  for (let i = 0; i < 7; i++) tracker.recordExecuted('scroll_document', { direction: 'down' });
  expect(tracker.maybeVeto('scroll_document', { direction: 'down' })).toBeNull();
  expect(tracker.maybeVeto('click_at', { ref: 'a' })).toBe('Open the cart.');
  tracker.recordExecuted('click_at', { ref: 'b' });
  expect(tracker.maybeVeto('click_at', { ref: 'a' })).toBeNull();
});

test('nobody is kept from looking, waiting and checking', () => {
  const tracker = new SteeringVetoTracker();
  const looks = ['screenshot', 'snapshot', 'wait', 'wait_for_element', 'mobile_screenshot'];
  for (const look of looks) tracker.recordExecuted(look, {});
  tracker.recordExecuted('click_at', { ref: 'a' });
  tracker.recordRedirect('Take a screenshot and check the cart.');
  expect(looks.map(look => tracker.maybeVeto(look, {}))).toEqual(looks.map(() => null));
  expect(tracker.maybeVeto('click_at', { ref: 'a' })).not.toBeNull();
});

test('a redirect before any action forbids nothing, and a new step forgets the ban', () => {
  const tracker = redirectedAfter();
  // Comes after a redirect that found nothing to ban, so this click must not be banned in
  // hindsight.
  tracker.recordExecuted('click_at', { ref: 'a' });
  expect(tracker.maybeVeto('click_at', { ref: 'a' })).toBeNull();
  // This one does arm a ban on a, so the null at the end is owed to the reset.
  tracker.recordRedirect('Go on.');
  tracker.reset();
  expect(tracker.maybeVeto('click_at', { ref: 'a' })).toBeNull();
});
