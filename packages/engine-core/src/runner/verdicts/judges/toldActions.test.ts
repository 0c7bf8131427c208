/*
 * Builds a bare run by hand, with step beginnings, looks, recorded actions, one mail and one saved
 * value, and checks the text that `tellActions` makes of it. Only the fields listed here exist,
 * hence the cast.
 */
import { expect, test } from 'vitest';
import type { PlanRun } from '../../planRun.ts';
import { tellActions } from './toldActions.ts';

test('a judge hears of mails and saved values, and of each action under its step, also when the next one begins in the same moment, or the same once more', () => {
  // Step 2 begins at 180, the moment in which the click of step 1 ends, and that click still has
  // to be told under step 1. The last entry repeats the first, so step 1 must appear a second
  // time, after step 3.
  const clicks = [
    { step: 1, label: 'Add vase', from: 100, to: 180 },
    { step: 2, label: 'Add tulips', from: 180, to: 260 },
    { step: 3, label: 'Pay', from: 260, to: 340 },
    { step: 1, label: 'Add vase', from: 400, to: 480 },
  ];
  const run = {
    memory: new Map([['the last order', 'F-204']]),
    beginnings: clicks.map(({ step, from: at }) => ({ step, at })),
    // What comes in one answer brings only one.
    looks: clicks.slice(1).map(({ step, to }) => ({ step, actionName: 'click', at: to - 1 })),
    runtime: {
      emailState: { _fetchedEmailTexts: ['Welcome to the\nflower shop'] },
      loopEvidence: {
        actionsOfRun: clicks.map(({ label, to: timestamp }) => ({
          ...{ toolName: 'click', label, timestamp },
          changes: [],
        })),
      },
    },
  };
  const told = tellActions(run as unknown as PlanRun, '').join('\n');
  expect(told).toContain('found in the inbox: "Welcome to the flower shop"');
  expect(told).toContain('By "the last order" the plan means "F-204"');
  expect(told.match(/step \d|Add vase|Add tulips|Pay/g)).toEqual([
    ...['step 1', 'Add vase', 'step 2', 'Add tulips', 'step 3', 'Pay', 'step 1', 'Add vase'],
  ]);
});
