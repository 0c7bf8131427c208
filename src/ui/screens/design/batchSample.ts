/*
 * Holds one invented batch in the shape the batch-run view takes. Each run gets its times from its
 * place in the batch, and the fields given last replace what was derived. Plans, runs and labels
 * refer to each other by id, so an id has to change in all of them at once.
 */
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import type { BatchRun } from '../runs/batchModel.ts';
import { SAMPLE_PROJECT, sampleResults, sampleRun } from './sampleRuns.ts';

const MINUTE = 60_000;
/**
 * Months count from 0, so this is 2 August, 17:16:14 in the local time zone.
 */
const START = new Date(2026, 7, 2, 17, 16, 14).getTime();

const steps = (count: number) =>
  Array.from({ length: count }, (_, place) => ({ type: 'verify' as const, text: `Step ${place + 1}` }));

/**
 * Runs take three minutes each: place 2 lasts from minute 6 to minute 9. Its second try shares the
 * place and the plan but starts at minute 7, and the dead first try points to it by the id
 * "run_2", which is built here from the place. The runs cover eight plans, one fewer than the
 * planCount of the batch.
 */
const run = (batchSeq: number, testPlanId: string, stepCount: number, fields: Partial<TestPlanV2Run> = {}) =>
  sampleRun({
    id: `run_${batchSeq}`,
    testPlanId,
    batchSeq,
    createdAt: START + 3 * batchSeq * MINUTE,
    endedAt: START + 3 * (batchSeq + 1) * MINUTE,
    stepResults: sampleResults(steps(stepCount)),
    ...fields,
  });

/**
 * Shared by the plans and the list of labels, so that each label id on a plan finds its name and
 * color.
 */
const READY = 'lbl_ready';
const GATE = 'lbl_gate';

/** Nine plans: one was tried twice, and one never ran. */
export const BATCH_SAMPLE: BatchRun = {
  batch: {
    ...{ id: 'batch_sandbox', projectId: SAMPLE_PROJECT, status: 'partial', mode: 'sequential' },
    ...{ planCount: 9, createdAt: START, updatedAt: START + 29 * MINUTE, endedAt: START + 29 * MINUTE },
  },
  runs: [
    run(0, 'tp_draft', 25),
    run(1, 'tp_offer', 21),
    run(2, 'tp_knowledge', 0, { id: 'run_2_dead', status: 'error', supersededByRunId: 'run_2' }),
    run(2, 'tp_knowledge', 6, { createdAt: START + 7 * MINUTE }),
    run(3, 'tp_vendor', 6),
    run(4, 'tp_assistant', 6, {
      status: 'failed',
      stepResults: sampleResults(steps(6), 'failed', 'The answer names no source.'),
    }),
    run(5, 'tp_negotiation', 5, { stepResults: sampleResults(steps(5), 'warning', 'It took 9 seconds.') }),
    run(6, 'tp_conversation', 6),
    run(7, 'tp_smoke', 0, { status: 'cancelled', terminationReason: 'user_stopped' }),
  ],
  plans: [
    { id: 'tp_draft', title: 'Draft a contract', labelIds: [READY, GATE] },
    { id: 'tp_offer', title: 'Send an offer', labelIds: [READY, GATE] },
    { id: 'tp_knowledge', title: 'Add a source of knowledge', labelIds: [READY] },
    { id: 'tp_vendor', title: 'Add a vendor', labelIds: [READY] },
    { id: 'tp_assistant', title: 'The assistant names its sources', labelIds: [READY] },
    { id: 'tp_negotiation', title: 'Negotiate a price', labelIds: [GATE] },
    { id: 'tp_conversation', title: 'Continue a conversation', labelIds: [GATE] },
    { id: 'tp_smoke', title: 'Landing smoke check', labelIds: [] },
  ],
  labels: [
    { id: READY, name: 'ready', color: '#22c55e' },
    { id: GATE, name: 'release-gate-2026-08-02', color: '#ef4444' },
  ],
  hiddenRunCount: 0,
  hasAllPlans: true,
};
