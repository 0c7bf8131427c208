/*
 * Checks the sentence for an activity entry, the plan it leads to and the wording of its age.
 */
import type { ActivityEntry } from '@zorvanta/platform';
import { expect, test } from 'vitest';
import { describeActivity, formatTimeAgo, planOfActivity } from './activityWords.ts';

/**
 * The blank name makes cases that leave the actor alone fall back to the email.
 */
const entry = (fields: Partial<ActivityEntry>): ActivityEntry => ({
  id: 'a',
  action: 'plan_edited',
  actor: { name: ' ', email: 'anna@example.com' },
  entityType: 'test_plan',
  entityId: 'tp1',
  entityName: 'Checkout',
  createdAt: 0,
  ...fields,
});

test.each<[Partial<ActivityEntry>, string, string | undefined]>([
  [{}, 'anna@example.com edited test plan Checkout', 'tp1'],
  [
    { actor: { isViewer: true, name: 'Anna' }, action: 'plan_deleted' },
    'You deleted test plan Checkout',
    undefined,
  ],
  [
    { actor: {}, action: 'run_started', entityName: '', entityType: 'run', summary: { testPlanId: 'tp2' } },
    'A teammate started a run',
    'tp2',
  ],
  [
    { action: 'share_toggled', entityType: 'project', summary: { orgShared: false } },
    'anna@example.com stopped sharing this project',
    undefined,
  ],
])('%j reads "%s"', (fields, words, planId) => {
  expect(describeActivity(entry(fields))).toBe(words);
  expect(planOfActivity(entry(fields))).toBe(planId);
});

const DAY = 24 * 60 * 60_000;

// Sits on the edges between units: 34 days are still four whole weeks, while 35 would be five and
// so count as one month of 30 days.
test.each([
  [59_999, 'just now'],
  [6 * DAY, '6d ago'],
  [7 * DAY, '1w ago'],
  [34 * DAY, '4w ago'],
  [35 * DAY, '1mo ago'],
  [359 * DAY, '11mo ago'],
])('%i ms ago reads "%s"', (age, words) => {
  // Passes a fixed present, so the result does not depend on the clock.
  expect(formatTimeAgo(1e12 - age, 1e12)).toBe(words);
});
