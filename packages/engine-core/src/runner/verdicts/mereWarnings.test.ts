/*
 * Hands in reports in which a check that is not strict was missed, and compares the status of the
 * run and of its steps with what the agent claimed. Such a miss alone makes the step a warning and
 * lets the run pass, however the agent calls it. Strict checks and some reported issues can still
 * fail the run.
 */
import type { StepStatus } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { PlanRun } from '../planRun.ts';
import { grade, insist, LAMP, type Row, row, verify } from './reports.fixture.ts';

const SHIPPING = { check: '"Free shipping" is on the page', strict: false };
const STEP = verify(LAMP, SHIPPING);

const failed = (entry: Row, note?: string): Row => ({ ...entry, status: 'failed', note });
/**
 * The first argument is the place of the check in `STEP`: 1 is the lamp, 2 the shipping text.
 */
const listed = grade(1, 'It lists "Brass lamp"');
const noShipping = grade(2, 'The page has no such text', { passed: false });

/**
 * A failure that rests on warnings alone is sent back once; the next answer accepts the report.
 */
const ASKED = ['only_warnings_missed', 'ok'];

test.each<[string, Row, string, string[], [string, StepStatus]]>([
  ['says nothing else', failed(row(1, listed, noShipping)), 'failed', ASKED, ['passed', 'warning']],
  ['calls only the run failed', row(1, listed, noShipping), 'failed', ASKED, ['passed', 'warning']],
  ['calls only the step failed', failed(row(1, listed, noShipping)), 'passed', ASKED, ['passed', 'warning']],
  [
    'insists on it in words',
    failed(row(1, listed, noShipping), 'The text about shipping is missing.'),
    'failed',
    ASKED,
    ['passed', 'warning'],
  ],
  [
    'has missed a strict check as well',
    failed(row(1, grade(1, 'No lamp at all', { passed: false }), noShipping)),
    'failed',
    ['ok'],
    ['failed', 'failed'],
  ],
])('a check that only warns was missed, and the agent %s', async (_, entry, status, sentBack, expected) => {
  // `statuses` holds one entry for each step, so the expected pairs read as the run first, then
  // its only step.
  const { run, answers, statuses } = await insist({ steps: [STEP] }, [entry], { status });
  expect(answers).toEqual(sentBack);
  expect([run.status, ...statuses]).toEqual(expected);
});

test('a run fails by another step alone', async () => {
  const steps = [STEP, verify({ check: 'A voucher is listed' })];
  const rows = [
    failed(row(1, listed, noShipping)),
    failed(row(2, grade(1, 'There is none', { passed: false }))),
  ];
  const { run, statuses } = await insist({ steps }, rows, { status: 'failed' });
  // The first step stays a warning although the run fails: the failure of the second does not
  // spread to it.
  expect([run.status, ...statuses]).toEqual(['failed', 'warning', 'failed']);
});

test.each([
  ['Paying ends in a server error', 'logical', 'failed'],
  ['The text about shipping is missing', 'content', 'passed'],
] as const)(
  'an issue is a reason to fail the run when it speaks against a pass: %s (%s)',
  async (title, category, status) => {
    // The issue has to be on the run before the verdict is formed. Both have a high severity, so
    // that alone does not fail a run; they differ in title and category.
    const during = ({ reportedIssues }: PlanRun) =>
      void reportedIssues.push({
        ...{ id: '1', title, category, severity: 'high', repro_steps: [] },
        ...{ description: '', hasScreenshot: false },
      });
    const rows = [failed(row(1, listed, noShipping))];
    const { run } = await insist({ steps: [STEP] }, rows, { status: 'failed', during });
    expect(run.status).toBe(status);
  },
);
