// Only the model's answers are given, and one honest script serves both editions of each page.
import { expect, test } from 'vitest';
import { STAND_PLANS } from '../../../../tests/stand/plans/index.ts';
import { openRuns } from './standRuns.fixture.ts';

const runPlan = openRuns();

test.each(STAND_PLANS)('$title: exactly the step that checks the broken thing fails', async plan => {
  const sound = await runPlan(plan, 'sound');
  expect(sound).toMatchObject({ status: 'passed', sentBack: 0 });
  // Comparing whole lists also demands one result for each step of the plan, so a missing row
  // fails.
  expect(sound.stepResults?.map(({ status }) => status)).toEqual(plan.steps.map(() => 'passed'));

  const broken = await runPlan(plan, 'broken');
  expect(broken).toMatchObject({ status: 'failed', sentBack: 0 });
  const failed = broken.stepResults?.filter(({ status }) => status !== 'passed');
  // The list must hold exactly one entry. A second step that is anything but passed, even skipped
  // or with a warning, fails the test.
  expect(failed).toEqual([expect.objectContaining({ stepIndex: plan.failing, status: 'failed' })]);
});
