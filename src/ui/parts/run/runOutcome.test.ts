import type { TestPlanV2Run, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { describeRun, type EndedRun, type RunCircumstances } from './runOutcome.ts';

const results = (...statuses: TestPlanV2StepResult['status'][]): TestPlanV2StepResult[] =>
  statuses.map((status, place) => ({ stepIndex: place + 1, status }));

const CASES: [what: string, Partial<EndedRun>, RunCircumstances, expected: string][] = [
  [
    'all passed',
    { status: 'passed', stepResults: results('passed', 'passed') },
    {},
    'passed: Test passed. All 2 steps passed.',
  ],
  [
    'one failed',
    { status: 'failed', stepResults: results('passed', 'failed') },
    {},
    'failed: Test failed. 1 of 2 steps failed.',
  ],
  [
    'stopped by the user',
    { status: 'cancelled', terminationReason: 'user_stopped' },
    {},
    'stopped: Run stopped. ',
  ],
  [
    'a refused connection is named, and nobody speaks of usage with an own key',
    { status: 'error', terminationReason: 'error', errorMessage: 'The shop refused the connection' },
    {},
    'failed: Run failed. The shop refused the connection.',
  ],
  [
    'a managed key was not charged',
    { status: 'error', errorMessage: 'The shop did not answer.' },
    { hasManagedKey: true },
    'failed: Run failed. The shop did not answer. No usage charged.',
  ],
  [
    'its window was closed',
    { status: 'error', terminationReason: 'cut_off', errorMessage: 'The window was closed.' },
    {},
    'warning: Run ended unexpectedly. The window was closed. Re-run the plan to retry.',
  ],
  [
    'it runs, and nobody runs it',
    { status: 'running' },
    { isLost: true },
    'warning: Run ended unexpectedly. The run never came to an end.',
  ],
  ['it runs', { status: 'running' }, {}, 'running: Running. '],
  [
    'a pass that was cut short says so',
    {
      status: 'passed',
      terminationReason: 'supervisor_halted',
      stepResults: results('passed', 'warning', 'warning'),
    },
    {},
    'warning: Run stopped. 1 of 3 steps passed, 2 warnings — see the Steps panel for details. We stopped this run before it finished',
  ],
  [
    'blocked by an issue of the app',
    { status: 'blocked', terminationReason: 'blocked_by_issue', summary: 'It asks for a code' },
    {},
    'warning: Run blocked — not graded. It asks for a code.',
  ],
];

test.each(CASES)('how a run ended: %s', (_what, run, circumstances, expected) => {
  const { mark, title, text } = describeRun({ stepResults: [], ...run } as TestPlanV2Run, circumstances);
  expect(`${mark}: ${title}. ${text}`.slice(0, expected.length)).toBe(expected);
});
