// An invented week of an invented project: batches that pass, an agent that gets stuck, and one plan that breaks.
import type { PlanStep, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { SAMPLE_PROJECT, sampleResults, sampleRun } from './sampleRuns.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** The whole sample lies in the last days before it. */
export const DASHBOARD_SAMPLE_TIME = Date.UTC(2026, 6, 2, 15, 1, 37);
/**
 * Months count from 0, so the days are 28 and 29 June, and the sample time is 2 July. UTC keeps
 * these instants the same on every machine.
 */
const FIRST_DAY = Date.UTC(2026, 5, 28, 16, 21);
const SECOND_DAY = Date.UTC(2026, 5, 29, 7, 5);

/**
 * The last text becomes the check and those before it actions; a plan with a single text has only
 * a check.
 */
const plan = (id: string, title: string, ...texts: string[]): TestPlanRecord => ({
  id,
  title,
  projectId: SAMPLE_PROJECT,
  steps: texts.map(
    (text, place): PlanStep =>
      place < texts.length - 1
        ? { type: 'action', text }
        : { type: 'verify', text, criteria: [{ check: text, strict: true }] },
  ),
  createdAt: FIRST_DAY - 72 * HOUR,
  updatedAt: FIRST_DAY - 72 * HOUR,
});

const SIGN_IN = plan('tp_sign-in', 'Sign in and out', 'Sign in', 'Sign out', 'The sign-in page shows again');
const UPLOAD = plan('tp_upload', 'Upload a contract', 'Open Documents', 'Upload a PDF', 'It is listed');
const ASSISTANT = plan(
  'tp_assistant',
  'Ask the assistant about a contract',
  'Open the contract',
  'Ask when it ends',
  'The answer names the date in the contract',
);
const SEARCH = plan(
  'tp_search',
  'Search documents',
  'Search for "lease"',
  'Open the first result',
  'It fits',
);
const INVITE = plan('tp_invite', 'Invite a colleague', 'Open Team', 'Invite an address', 'It is "Invited"');
export const SAMPLE_PLANS = [SIGN_IN, UPLOAD, ASSISTANT, SEARCH, INVITE];
/**
 * Not among SAMPLE_PLANS, though it gets runs below: they belong to a plan that the dashboard is
 * not given.
 */
const DELETED = plan('tp_deleted', 'Deleted', 'Open it');

/**
 * The explicit undefined matters: spread over the defaults, it removes the step results that each
 * run would otherwise get.
 */
const STUCK: Partial<TestPlanV2Run> = {
  status: 'blocked',
  terminationReason: 'supervisor_halted',
  summary: 'The agent tried the same button again and again.',
  stepResults: undefined,
};
const BROWSER_GONE: Partial<TestPlanV2Run> = {
  status: 'error',
  terminationReason: 'error',
  errorMessage: 'The browser closed in the middle of the run.',
  stepResults: undefined,
};

/** Newest first, as they are stored. */
export const SAMPLE_RUNS: readonly TestPlanV2Run[] = buildRuns().sort((a, b) => b.createdAt - a.createdAt);

/**
 * Hoisted, so SAMPLE_RUNS can call it from above. The plans and outcomes it reads are constants
 * and have to stay above that call.
 */
function buildRuns(): TestPlanV2Run[] {
  const runs: TestPlanV2Run[] = [];
  // The id and the duration come from the number of runs so far, so the order of the calls decides
  // both. Durations go from 40 to 160 seconds and start over after seven runs, which keeps each
  // run shorter than the 4 minutes between starts in a batch.
  const add = (ofPlan: TestPlanRecord, createdAt: number, fields: Partial<TestPlanV2Run> = {}) =>
    runs.push(
      sampleRun({
        id: `run_${runs.length + 1}`,
        testPlanId: ofPlan.id,
        createdAt,
        endedAt: createdAt + 40_000 + (runs.length % 7) * 20_000,
        stepResults: sampleResults(ofPlan.steps),
        ...fields,
      }),
    );

  const five = [SIGN_IN, UPLOAD, ASSISTANT, SEARCH, DELETED];
  // Six batches with the deleted plan and three without it: 42 runs.
  const batches = [...Array(6).fill(five), ...Array(3).fill(five.slice(0, 4))] as TestPlanRecord[][];
  batches.forEach((plans, batch) => {
    // Batches 0 to 4 start 70 minutes apart on the first day, the last of them at 21:01. Batches 5
    // to 8 start every three hours on the second, from 07:05 to 16:05.
    const begins = batch < 5 ? FIRST_DAY + batch * 70 * MINUTE : SECOND_DAY + (batch - 5) * 3 * HOUR;
    plans.forEach((ofPlan, batchSeq) => {
      const place = { batchRunId: `batch_${batch + 1}`, batchSeq };
      add(ofPlan, begins + batchSeq * 4 * MINUTE, { ...place, ...outcomeInBatch(ofPlan, batch) });
    });
  });

  // Between the batches, somebody works on a plan.
  const alone: [TestPlanRecord, number][] = [
    [DELETED, 2],
    [UPLOAD, 2],
    [ASSISTANT, 3],
    [SEARCH, 10],
  ];
  // The 17 single runs start from 07:35 to 09:27, after batch 5 is done and before batch 6 starts
  // at 10:05.
  let time = SECOND_DAY + 30 * MINUTE;
  for (const [ofPlan, amount] of alone) {
    for (let nth = 0; nth < amount; nth++) {
      // Only the first three of the ten search runs lose their browser; the other seven pass.
      const isLost = ofPlan === SEARCH && nth < 3;
      add(ofPlan, time, ofPlan === DELETED ? STUCK : isLost ? BROWSER_GONE : {});
      time += 7 * MINUTE;
    }
  }
  add(INVITE, Date.UTC(2026, 6, 2, 4, 28));
  return runs;
}

/**
 * Batches count from 0 here, while their ids count from 1: batch 2 is "batch_3". An empty result
 * leaves the run passed.
 */
function outcomeInBatch(ofPlan: TestPlanRecord, batch: number): Partial<TestPlanV2Run> {
  if (ofPlan === DELETED) return batch === 0 ? {} : STUCK;
  if (ofPlan === SEARCH && batch < 3) return STUCK;
  if (ofPlan === UPLOAD && batch === 2) {
    const summary = 'The upload ends with an error of the server, which is reported as an issue.';
    return { status: 'blocked', terminationReason: 'blocked_by_issue', summary, stepResults: undefined };
  }
  // This is the newest run of the plan, so its failure is the verdict that stands, while the
  // earlier trouble of the other listed plans is followed by a pass.
  if (ofPlan === ASSISTANT && batch === 8) {
    const stepResults = sampleResults(ofPlan.steps, 'failed', 'The answer names no date at all.');
    return { status: 'failed', stepResults };
  }
  return {};
}
