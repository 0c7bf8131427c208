import { type BatchEntry, foreignHostOf, isRunLost, planStateOf } from '@zorvanta/platform';
import type { PlanStep, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useMemo } from 'react';
import type { RunMark } from './runMarks.ts';
import { describeRun } from './runOutcome.ts';

/** How a plan stands beside others. */
export interface PlanStanding {
  mark: RunMark | 'pending';
  label: string;
  /** Why its run did not begin, in words for the user. */
  failure?: string;
  /** When its run ended, in milliseconds since the epoch. */
  endedAt?: number;
}

const RUNNING: PlanStanding = { mark: 'running', label: 'Running' };

/** Where there is no record of the run that could tell. */
const WITHOUT_RECORD: Readonly<Record<BatchEntry['status'], PlanStanding>> = {
  pending: { mark: 'pending', label: 'Pending' },
  running: RUNNING,
  passed: { mark: 'passed', label: 'Test passed' },
  failed: { mark: 'failed', label: 'Test failed' },
  blocked: { mark: 'warning', label: 'Run stopped' },
  error: { mark: 'warning', label: 'Run failed' },
  cancelled: { mark: 'stopped', label: 'Cancelled' },
};

/** Nothing for a plan of which no run is known. */
export function usePlanStanding({
  id,
  steps,
}: Pick<TestPlanRecord, 'id' | 'steps'>): PlanStanding | undefined {
  const state = useAtomValue(planStateOf(id));
  return useMemo(() => {
    if (!state || state === 'running') return state && RUNNING;
    if ('testPlanTitle' in state) return { ...WITHOUT_RECORD[state.status], failure: state.failure };
    return standingOf(state, steps);
  }, [state, steps]);
}

function standingOf(run: TestPlanV2Run, planSteps: readonly PlanStep[]): PlanStanding {
  const { mark, title } = describeRun(run, { isLost: isRunLost(run), planSteps });
  const host = foreignHostOf(run);
  return { mark, label: host ? `${title} at ${host}` : title, endedAt: run.endedAt ?? run.updatedAt };
}
