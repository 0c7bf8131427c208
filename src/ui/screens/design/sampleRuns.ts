/*
 * Fills in whole runs and step results from the few fields a sample cares about. The defaults
 * describe a run that passed, and the caller's fields are spread last, so they win.
 */
import type { PlanStep, StepStatus, TestPlanV2Run, TestPlanV2StepResult } from '@zorvanta/shared-types';

export const SAMPLE_PROJECT = 'sandbox';

/**
 * The required fields are those that have no default.
 */
type SampleRun = Pick<TestPlanV2Run, 'id' | 'testPlanId' | 'createdAt'> & Partial<TestPlanV2Run>;

/** A run that passed, unless the fields say something else. */
export const sampleRun = (fields: SampleRun): TestPlanV2Run => ({
  projectId: SAMPLE_PROJECT,
  sessionId: `chat-${fields.id}`,
  status: 'passed',
  terminationReason: 'completed',
  updatedAt: fields.endedAt ?? fields.createdAt,
  ...fields,
});

/** Every step passes but the last, which has the status given. */
export const sampleResults = (
  steps: readonly PlanStep[],
  last: StepStatus = 'passed',
  note?: string,
): TestPlanV2StepResult[] =>
  steps.map((step, place) => {
    const isLast = place === steps.length - 1;
    const status = isLast ? last : 'passed';
    // A "warning" counts as not passed, so its criteria fail and carry the note, but they stay
    // strict only when the status is "failed".
    const passed = status === 'passed';
    return {
      stepIndex: place + 1,
      step,
      status,
      ...(isLast && !passed && { note }),
      ...(step.criteria && {
        criteriaResults: step.criteria.map(({ check, strict = true }) => ({
          check,
          strict: strict && status === 'failed',
          passed,
          ...(!passed && { note }),
        })),
      }),
    };
  });
