// What the agents of the engine do: the recorded turns and runs, told as an engine tells them.
import {
  type ChatMessage,
  type ChildInfo,
  newId,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { recordedRunFor, stepResultsOf } from '../replay/recordedRuns.ts';
import { recordedTurnFor } from '../replay/recordedTurns.ts';
import type { EngineWork } from './engine.ts';

/** A single pixel. */
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * A stop does not shorten it, so callers look at the signal afterwards.
 */
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));

/**
 * Plays the recorded events that belong to the text, one per `stepMs`. It returns early when
 * stopped and leaves the closing status to `begin`.
 */
export async function playTurn(
  work: EngineWork,
  { text, attachments }: { text: string; attachments?: ChatMessage['attachments'] },
  stepMs: number,
  stopped: AbortSignal,
): Promise<void> {
  // The user's own message is told first, before any pause. Without attachments the key is left
  // out altogether.
  await work.add({ role: 'user', text, ...(attachments && { attachments }) });
  for (const [place, event] of recordedTurnFor(text).events.entries()) {
    await pause(stepMs);
    // Checked after the pause, so an event whose turn came during a stop is not told any more.
    if (stopped.aborted) return;
    if (event.kind === 'tokens') await work.tell('context:updated', { tokenCount: event.count });
    else if (event.kind === 'error') await work.tell('session:error', { error: event.error });
    else if (event.kind === 'message') {
      // `kind` tells recorded events apart and is no field of a chat message, so it is taken off.
      const { kind: _, ...message } = event;
      await work.add(message);
    } else {
      const { actionName, args: actionArgs, child: childAgent } = event;
      // Counts all events, not just actions: an action that follows one message gets index 2.
      const step = { actionName, intent: String(actionArgs.intent), stepIndex: place + 1 };
      await showStep(work, step, { actionArgs }, { childAgent });
    }
  }
}

interface Step {
  actionName: string;
  intent: string;
  stepIndex: number;
}

/**
 * One action makes three frames: started, the chat message with its picture, completed. `fields`
 * go into the message, while `about` goes beside the action or message in each frame and says
 * which child agent or plan of a batch it belongs to.
 */
async function showStep(
  work: EngineWork,
  step: Step,
  fields: { actionArgs: Record<string, unknown>; runId?: string },
  about: { childAgent?: ChildInfo; planSeq?: number },
): Promise<void> {
  const { actionName, stepIndex } = step;
  await work.tell('action:progress', { action: { ...step, status: 'started' }, ...about });
  await work.add(
    { role: 'system', actionName, stepIndex, ...fields },
    { screenshotBase64: PICTURE, ...about },
  );
  await work.tell('action:progress', { action: { ...step, status: 'completed' }, ...about });
}

/**
 * `store` is called twice per run, at its start and at its end. `batch` is set when the run is
 * part of one.
 */
interface RunOptions {
  runId: string;
  stepMs: number;
  store(run: TestPlanV2Run): void;
  batch?: { batchRunId: string; planSeq: number };
}

/** Fails at once when the project is taken. Gives what is left to do. */
export function playRun(
  work: EngineWork,
  plan: TestPlanRecord,
  { runId, stepMs, store, batch }: RunOptions,
): (stopped: AbortSignal) => Promise<void> {
  const { id: testPlanId, projectId, steps } = plan;
  // Undefined outside a batch, and then spreading it adds nothing to the frames.
  const about = batch && { planSeq: batch.planSeq };
  const now = Date.now();
  // The same object is completed at the end, so copies of it are stored. Otherwise the record of
  // the start could change along with it.
  const run: TestPlanV2Run = {
    ...{ id: runId, testPlanId, projectId, sessionId: String(work.request.sessionId), status: 'running' },
    ...{ origin: 'web', createdAt: now, updatedAt: now, stepResults: [] },
    ...(batch && { batchRunId: batch.batchRunId, batchSeq: batch.planSeq }),
  };
  store({ ...run });
  return async stopped => {
    await work.tell('run:started', { runId, startedAt: now, ...about });
    const opening = { role: 'user', text: 'Run test plan', actionName: 'run_test_plan', runId } as const;
    await work.add(opening, about);
    const recorded = recordedRunFor(plan);
    // A recording that is cut short reaches half of the steps, rounded up: 3 of 5.
    const reached = recorded.isCutShort ? Math.ceil(steps.length / 2) : steps.length;
    // The signal is looked at between steps, so a step under way is still told in full. An endless
    // recording goes round until it is stopped: with 3 steps, place 3 is step 1 again.
    for (let place = 0; !stopped.aborted && (place < reached || recorded.isEndless); place++) {
      // Counted from 1, hence the subtraction when the step is looked up.
      const planStepIndex = (place % steps.length) + 1;
      const { text: intent, authRole } = steps[planStepIndex - 1]!;
      await pause(stepMs);
      const actionName = authRole === 'login' ? 'type_project_credential_at' : 'click_at';
      // False for other steps, which spreads to nothing. A login step carries the secret under
      // both names.
      const typed = authRole === 'login' && { text: secretOf(work), password: secretOf(work) };
      const step = { actionName, intent, stepIndex: planStepIndex, planStepIndex };
      await showStep(work, step, { actionArgs: { intent, planStepIndex, ...typed }, runId }, about ?? {});
    }
    // A stop outweighs whatever the recording says, and leaves summary and error message
    // undefined.
    const { status, terminationReason, summary, errorMessage } = stopped.aborted
      ? ({ status: 'cancelled', terminationReason: 'user_stopped' } as const)
      : recorded;
    const stepResults = stepResultsOf(plan, recorded, { runId, reached });
    const endedAt = Date.now();
    const words = { summary, errorMessage };
    Object.assign(run, { status, terminationReason, ...words, stepResults, endedAt, updatedAt: endedAt });
    // Replaces the first record under the same id. Its status is no longer the `running` of the
    // start, and it is stored before the end is told, so a page that then reads the records finds
    // the final one.
    store({ ...run });
    const end = { role: 'model', text: summary ?? errorMessage, actionName: 'run_complete', runId } as const;
    // A stopped run gets no closing message, but `run:completed` below is told either way.
    if (!stopped.aborted) await work.add({ ...end, actionArgs: { status, summary, stepResults } }, about);
    await work.tell('run:completed', { run, runMemory: {}, ...about });
  };
}

/** The password that the page has handed over, as a careless agent would tell it. */
function secretOf({ request }: EngineWork): string | undefined {
  // Takes the first credential of the session, or undefined when the list is empty.
  return (request.credentials as { secret: string }[])[0]?.secret;
}

interface Batch {
  plans: TestPlanRecord[];
  /**
   * Is recorded and told to the page. The plans are played one after another in either mode.
   */
  mode: 'sequential' | 'parallel';
  batchRunId: string;
}

interface BatchOptions {
  stepMs: number;
  stopped: AbortSignal;
  store(kind: 'test-plan-runs' | 'batch-runs', record: object): void;
}

/**
 * Plays each plan as a run of its own through `playRun` and sums up their results. A stop ends the
 * run under way as cancelled and skips the plans after it.
 */
export async function playBatch(
  work: EngineWork,
  { plans, mode, batchRunId }: Batch,
  { stepMs, stopped, store }: BatchOptions,
): Promise<void> {
  // The first plan gives the project of the whole batch, so there has to be at least one plan.
  const [{ projectId }] = plans as [TestPlanRecord];
  const createdAt = Date.now();
  const record = { id: batchRunId, projectId, mode, planCount: plans.length, createdAt };
  await work.tell('batch:started', { planCount: plans.length, mode });
  const planResults: object[] = [];
  const statuses = new Set<string>();
  for (const [planSeq, plan] of plans.entries()) {
    if (stopped.aborted) break;
    const testPlanId = plan.id;
    await work.tell('batch:plan-started', { planSeq, testPlanId, testPlanTitle: plan.title });
    const runId = newId('run');
    // Overwritten by each `storeRun`: first with `running`, last with the final status, which is
    // the one read after the run.
    let status = 'error';
    const storeRun = (run: TestPlanV2Run) => {
      status = run.status;
      store('test-plan-runs', run);
    };
    // `playRun` stores the run and returns the rest of the work, which is started here with the
    // signal of the batch.
    await playRun(work, plan, { runId, stepMs, store: storeRun, batch: { batchRunId, planSeq } })(stopped);
    statuses.add(status);
    planResults.push({ seq: planSeq, testPlanId, status, runId });
    await work.tell('memory:updated', { memory: { 'last plan': plan.title }, planSeq });
    await work.tell('batch:plan-completed', { planSeq, testPlanId, status, runId });
  }
  // One plan that did not pass is enough: passed and failed together make `partial`. A stop comes
  // before both and gives `cancelled`.
  const isWhole = [...statuses].every(status => status === 'passed');
  const status = stopped.aborted ? 'cancelled' : isWhole ? 'completed' : 'partial';
  store('batch-runs', { ...record, status, updatedAt: Date.now(), endedAt: Date.now() });
  await work.tell('batch:finished', { status, planResults });
}
