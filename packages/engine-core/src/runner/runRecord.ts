// The run's record, which is true at every moment: it never says more than was judged.
import {
  type ChatMessage,
  type ChatSession,
  layoutAt,
  newId,
  RUN_ORIGINS,
  type RunTerminationReason,
  stoppedByUser,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { withoutStatedPasswords } from '../accounts/statedPasswords.ts';
import { withoutToldPasswords } from '../accounts/typedAccounts.ts';
import type { StartRunOptions } from '../contracts/runner.ts';
import { messageOf } from '../errors/errorText.ts';
import { unlessAborted, within } from '../ground/abort.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import { resolveSavedPlanInitialUrl } from '../plans/planAddresses.ts';
import { mapTexts, REDACTED } from '../sinks/hiding.ts';
import { ownNotes, type PlanRun, type Runner, type StepFacts } from './planRun.ts';
import { withReportedFailures } from './reportedFailures.ts';
import { transcriptOf } from './transcript.ts';
import { unjudgedSteps } from './unjudgedSteps.ts';

export interface RunOutcome extends Pick<TestPlanV2Run, 'summary' | 'errorMessage'> {
  status: Exclude<TestPlanV2Run['status'], 'running'>;
  terminationReason: RunTerminationReason;
  /** Never more than was judged. Without them, the record tells how far the run came and where it ended. */
  stepResults?: TestPlanV2Run['stepResults'];
  /** How the chat tells it. */
  message?: Pick<ChatMessage, 'text' | 'actionName' | 'actionArgs'>;
}

/** A store that does not answer must not keep a verdict from the user. */
export const STORE_PATIENCE_MS = 5000;

// ---- The beginning

/**
 * The run's record as the store has taken it; rejects when it has not. Nothing when the run was stopped before the store
 * answered: should the record turn up later, it says so.
 */
export async function openRecord(
  runtime: Runner,
  session: ChatSession,
  plan: TestPlanRecord,
  options: StartRunOptions,
): Promise<TestPlanV2Run | undefined> {
  const { baseDeps, runAbortSignal: signal } = runtime;
  const record = newRecord(runtime, session, plan, options);
  const repo = baseDeps.testPlanV2RunRepo;
  const storing = repo.upsert(record, options.requireFreshRunId ? { requireFresh: true } : undefined);
  try {
    await unlessAborted(signal, () => storing);
    return record;
  } catch (error) {
    if (!signal?.aborted) throw error;
    const isStored = await within(
      STORE_PATIENCE_MS,
      storing.then(() => true),
    );
    if (isStored) return record;
    const stopped = stoppedByUser(record);
    storing.then(() => repo.upsert(stopped)).catch(() => {});
    return undefined;
  }
}

function newRecord(
  { baseDeps: { sessionMetaExtras = {} } }: Runner,
  session: ChatSession,
  plan: TestPlanRecord,
  { runId = newId('run'), batchRunId, batchSeq }: StartRunOptions,
): TestPlanV2Run {
  const { platform, retryOfSessionId } = sessionMetaExtras;
  const origin = RUN_ORIGINS.find(name => name === platform);
  const { initialUrl } = session.config;
  // Without the account that an address may hold.
  const place = URL.parse(resolveSavedPlanInitialUrl(initialUrl, plan) ?? initialUrl ?? '')?.origin;
  const { platform: device, screenWidth } = session.config;
  const now = Date.now();
  return {
    id: runId,
    testPlanId: plan.id,
    projectId: plan.projectId,
    sessionId: session.id,
    ...(place?.startsWith('http') && { place }),
    ...(device !== 'mobile' && { layout: layoutAt(screenWidth) }),
    status: 'running',
    ...(origin && { origin }),
    ...(typeof retryOfSessionId === 'string' && retryOfSessionId && { retryOfSessionId }),
    createdAt: now,
    updatedAt: now,
    stepResults: [],
    ...(batchRunId && { batchRunId }),
    ...(batchSeq !== undefined && { batchSeq }),
  };
}

// ---- On the way

/** The step becomes the active one, and the record shows that the run lives. */
export function beginStep(run: PlanRun, step: StepFacts): void {
  if (run.currentStep === step && step.startedAt !== undefined) return;
  run.currentStep = step;
  step.startedAt = Date.now();
  run.beginnings.push({ step: step.index, at: step.startedAt });
  step.heldBack = 0;
  writeTime(run);
}

/** Long before anybody takes a silent run for a dead one. */
const LONGEST_SILENCE_MS = 60_000;

/** Agents may work on one step for long, or forget to begin the next one. */
export function showLife(run: PlanRun): void {
  if (Date.now() - run.record.updatedAt >= LONGEST_SILENCE_MS) writeTime(run);
}

function writeTime(run: PlanRun): void {
  if (run.isDecided) return;
  run.record.updatedAt = Date.now();
  void store(run);
}

// ---- The end

/**
 * The only place that sets a final status, once a run: stores it, then tells the chat, the diagnostics and everybody who
 * listens. Whatever comes later is logged and answered with false, and so is a verdict after a stop. Never fails.
 */
export async function book(run: PlanRun, given: RunOutcome): Promise<boolean> {
  const { runtime, record } = run;
  const outcome = given.status === 'blocked' ? withReportedFailures(run, given) : given;
  const { status, terminationReason } = outcome;
  // Judges give up when the run is stopped, so what is judged from then on was judged by half.
  const isHalfJudged = run.signal.aborted && (status === 'passed' || status === 'failed');
  if (run.isDecided || isHalfJudged) {
    const details = { runId: record.id, status: record.status, refused: status, summary: outcome.summary };
    runtime.log('warn', 'RunnerRuntime', 'run_outcome:refused', details);
    return false;
  }
  const now = Date.now();
  const {
    message,
    stepResults = [],
    ...words
  } = withoutSecrets(run, {
    ...outcome,
    stepResults: outcome.stepResults ?? unjudgedSteps(run, terminationReason),
  });
  Object.assign(record, { ...words, status, terminationReason, stepResults, endedAt: now, updatedAt: now });
  if (status === 'error') {
    record.errorMessage ||= record.summary || 'Run ended unexpectedly';
  }
  await store(run);
  if (message) await tell(run, withReason(message, terminationReason));
  announceVerdict(run);
  return true;
}

/** The last word on a run, with its messages and its video. Never fails. */
export async function closeRecord(run: PlanRun, { videoUrl }: { videoUrl?: string }): Promise<void> {
  const { runtime, record, session } = run;
  if (videoUrl) record.videoUrl = videoUrl;
  try {
    const messages = await within(
      STORE_PATIENCE_MS,
      runtime.baseDeps.chatRepo.listMessages(session.id, { withOutlines: false }),
    );
    if (messages) {
      // What the user has answered stands in the chat on this machine.
      const told = messages.map(message =>
        message.passwords ? { ...message, text: withoutToldPasswords(message, () => REDACTED) } : message,
      );
      record.messages = withoutSecrets(run, transcriptOf(told, record.id)).map(message =>
        message.role === 'user' ? { ...message, text: withoutStatedPasswords(message.text) } : message,
      );
    }
  } catch (error) {
    const details = { runId: record.id, error: messageOf(error) };
    runtime.log('warn', 'RunnerRuntime', 'enrich_run_messages:error', details);
  }
  await store(run);
  announceRecord(run);
}

/** By the words of its step and its checks a result finds its place in the plan. */
const WORDS_OF_PLAN = ['step', 'check'];

/** Records are shared with the team, and agents repeat what a step has told them. */
const withoutSecrets = <Value>({ runtime }: PlanRun, told: Value): Value =>
  mapTexts(told, text => runtime.secrets.hideIn(text), WORDS_OF_PLAN);

// ---- Storing and telling

const writing = ownNotes(() => ({ last: Promise.resolve(), count: 0 }));

/** One after the other, or an early state would overwrite a late one. Never fails. */
function store(run: PlanRun): Promise<void> {
  const { runtime, record } = run;
  const line = writing(run);
  const write = async () => {
    line.count += 1;
    const { count } = line;
    try {
      const storing = runtime.baseDeps.testPlanV2RunRepo.upsert({ ...record });
      const isStored = await within(
        STORE_PATIENCE_MS,
        storing.then(() => true),
      );
      // Whatever was written in the meantime is overwritten when it gets there after all.
      if (!isStored) storing.then(() => void (line.count > count && store(run))).catch(() => {});
    } catch (error) {
      const details = { runId: record.id, status: record.status, error: messageOf(error) };
      runtime.log('warn', 'RunnerRuntime', 'run_write_failed', details);
    }
  };
  line.last = line.last.then(write);
  return line.last;
}

/** The chat names the end of a run as its page does. */
const withReason = (
  message: NonNullable<RunOutcome['message']>,
  terminationReason: RunTerminationReason,
): typeof message =>
  message.actionName === 'run_complete'
    ? { ...message, actionArgs: { ...message.actionArgs, terminationReason } }
    : message;

async function tell(
  { runtime, messageHost }: PlanRun,
  message: NonNullable<RunOutcome['message']>,
): Promise<void> {
  try {
    await within(STORE_PATIENCE_MS, postModelMessage(messageHost, message));
  } catch (error) {
    runtime.log('warn', 'RunnerRuntime', 'run_message_failed', { error: messageOf(error) });
  }
}

function announceVerdict(run: PlanRun): void {
  const { runtime, record, plan, session, options } = run;
  const { id, testPlanId, status, summary, stepResults = [], terminationReason } = record;
  const { sink, notificationService } = runtime.baseDeps;
  const isJudged = stepResults.some(({ synthesized }) => !synthesized);
  sink.emit({
    kind: 'user_action',
    ts: Date.now(),
    sessionId: session.id,
    action: 'test_plan_run_complete',
    targetId: id,
    metadata: {
      testPlanId,
      status,
      ...withoutStatedPasswords(runtime.secrets.hideIn({ summary, stepResults })),
      testPlanTitle: plan.title,
      terminationReason,
      ...(!isJudged && { synthesized: true }),
    },
  });
  announceRecord(run);
  if (!isJudged || options.suppressNotifications) return;
  const { projectId } = session;
  notificationService?.showTestRunComplete(session.id, plan.title, record, { projectId, testPlanId });
}

function announceRecord({ runtime, session, record, memory }: PlanRun): void {
  const event = { sessionId: session.id, run: record, runMemory: Object.fromEntries(memory) };
  runtime.emit('run:completed', event);
}
