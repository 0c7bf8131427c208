/*
 * Plays short plans on a page of three buttons and compares the status of each click with what the
 * step's words allow. A control that the step rules out is refused once, before the click is made;
 * a repeat goes through but carries a warning.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { newRunner } from '../runner.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const NAMES = ['Sign in', 'Sign in with Google', 'Profile'];
/**
 * The handlers do nothing, so the statuses come from the step's wording and not from a changed
 * page.
 */
const PAGES = {
  '/': {
    outline: NAMES.map(name => `- button "${name}"`).join('\n'),
    clicks: Object.fromEntries(NAMES.map(name => [name, () => {}])),
  },
};
const NOT_GOOGLE = 'Click "Sign in", not "Sign in with Google"';

// In the fourth row only step 1 is signalled. Its one expected control, "Sign in", has been used
// by then and step 2 expects the Google button, so the second click passes as a forgotten marker.
test.each<[about: string, texts: string[], deeds: [name: string, label: string][], expected: string[]]>([
  [
    'is questioned once',
    [NOT_GOOGLE],
    [
      ['click_at', 'Sign in with Google'],
      ['click_at', 'Sign in with Google'],
    ],
    ['step_deviation_rejected', 'ok'],
  ],
  [
    'is questioned however it is clicked',
    [NOT_GOOGLE],
    [['double_click_at', 'Sign in with Google']],
    ['step_deviation_rejected'],
  ],
  ['is no part of its name', [NOT_GOOGLE], [['click_at', 'Sign in']], ['ok']],
  [
    'may be wanted by the next step, whose marker was forgotten',
    [NOT_GOOGLE, 'Click "Sign in with Google"'],
    [
      ['click_at', 'Sign in'],
      ['click_at', 'Sign in with Google'],
    ],
    ['ok', 'ok'],
  ],
  [
    'may be used in the way that is meant',
    ['Do not click "Profile", but open its context menu'],
    [['right_click_at', 'Profile']],
    ['ok'],
  ],
])('a control that its step rules out %s', async (_about, texts, deeds, expected) => {
  const steps = texts.map((text): PlanStep => ({ type: 'action', text }));
  const runner = newRunner({ steps, pages: PAGES });
  runner.beginRun();
  // Without an active step no click is refused.
  await runner.call('signal_step', { stepIndex: 1 });
  const answers: Record<string, unknown>[] = [];
  for (const [name, label] of deeds) {
    answers.push((await runner.call(name, { label, intent: 'Go on' })).response);
  }
  expect(answers.map(({ status }) => status)).toEqual(expected);
  // Who insists reads it again with the answer.
  const isWarned = expected.length > 1 && expected[0] !== 'ok';
  // True for the first row alone: the refusal itself has no "Off-plan" in it.
  expect(`${answers.at(-1)!.instruction}`.includes('Off-plan')).toBe(isWarned);
});
