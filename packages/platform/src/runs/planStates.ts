import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { atomPerKey } from '../state/atomPerKey.ts';
import { lastVerdictOf, standingFailureOf } from './lastVerdicts.ts';
import { isRunLost } from './latestRuns.ts';
import { type BatchEntry, batchRunAtom, startingTestPlanIdsAtom } from './whatRuns.ts';

/** Of the batch that runs, or that ended and was not put away. */
const batchEntriesAtom = atom(get => {
  const batch = get(batchRunAtom);
  // Nobody can put a stopped one away, and after a restart nobody remembers it.
  const isForgotten = batch?.status === 'cancelled' && batch.startedAt < performance.timeOrigin;
  const entries = isForgotten ? [] : (batch?.entries ?? []);
  return new Map(entries.map(entry => [entry.testPlanId, entry]));
});

/** "running", its place in the batch where no run can tell of it, or the run that speaks for the plan. */
export type PlanState = 'running' | BatchEntry | TestPlanV2Run;

/** What a list shows of a plan. Nothing for one that has never run, or whose runs nobody has read yet. */
export const planStateOf = atomPerKey((testPlanId: string) =>
  atom((get): PlanState | undefined => {
    if (get(startingTestPlanIdsAtom).has(testPlanId)) return 'running';
    const { newest } = get(lastVerdictOf(testPlanId));
    const batch = get(batchRunAtom);
    const entry = get(batchEntriesAtom).get(testPlanId);
    if (entry && batch?.status === 'running' && !entry.runId) return entry;
    // A run that was stopped, or never began, mends nothing: what was broken before still is.
    const failure = get(standingFailureOf(testPlanId));
    const isRunningElsewhere = newest?.status === 'running' && !isRunLost(newest);
    if (failure && !isRunningElsewhere) return failure;
    const hasRunSince = newest && batch && newest.createdAt > batch.startedAt;
    return entry?.failure && !hasRunSince ? entry : newest;
  }),
);
