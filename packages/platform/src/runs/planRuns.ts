// Runs of plans. They live as long as the window: pages read atoms and call these.
import { type PlanRunner, type StartRunOptions, within } from '@zorvanta/engine-core';
import type {
  ChatSession,
  CredentialRoleOverride,
  TestPlanRecord,
  TestPlanRunStatus,
  TestPlanV2Run,
} from '@zorvanta/shared-types';
import { trackEvent } from '../bridge/telemetry.ts';
import { testPlansAtom } from '../projects/testPlans.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import { showToast } from '../state/toasts.ts';
import { latestRunOf } from './latestRuns.ts';
import { preparePlanRun, returnToEarlierChat } from './planChats.ts';
import {
  forgetRunner,
  getOrCreateRunner,
  removeRunners,
  STOP_PATIENCE_MS,
  stopRunner,
  stopRunnersOf,
} from './runnerRegistry.ts';
import { endAbandonedRun, onStopWanted, stopRunsElsewhere } from './runsUnderWay.ts';
import { getRunPhase, type RunPhase, setRunPhase, type WindowRun, windowRunOf } from './whatRuns.ts';

/** Runs the plan as it is stored by now, in place of its earlier run. Resolves when the run has ended; never fails. */
export async function startPlanRun(
  testPlanId: string,
  credentialRoleOverrides: readonly CredentialRoleOverride[] = [],
): Promise<void> {
  const { run, failure } = await runPlan(testPlanId, { credentialRoleOverrides });
  // Nobody may be looking at the plan any more, and there is no record that could tell.
  if (failure && !run) showToast(appStore, failure, { kind: 'error', durationMs: 15_000 });
}

export interface PlanRunEnd {
  status: Exclude<TestPlanRunStatus, 'running'>;
  /** As it is stored. None when the run did not begin. */
  run?: TestPlanV2Run;
  /** What it has saved for the next plan of its batch. */
  memory?: Record<string, string>;
  /** Why it did not begin, or what went wrong on the way, in words for the user. */
  failure?: string;
}

/** One run from the request for it to its last record, also within a batch. Never fails. */
export function runPlan(testPlanId: string, options: StartRunOptions = {}): Promise<PlanRunEnd> {
  return executeRun(testPlanId, async () => {
    const prepared = await preparePlanRun(testPlanId);
    const { session, plan, earlierSessionId } = prepared;
    void removeRunners(({ id }) => id === earlierSessionId);
    const start = (runner: PlanRunner) => {
      trackEvent('test_run_started', session.id, {
        target_domain: domainOf(session),
        test_plan_id: plan.id,
        step_count: plan.steps.length,
      });
      return runner.startRun(session, plan, options);
    };
    return { session, start, giveUp: () => returnToEarlierChat(prepared) };
  });
}

/** For a run that has gone on without a window. Never fails. */
export function resumePlanRun(
  session: ChatSession,
  plan: TestPlanRecord,
  runId: string,
): Promise<PlanRunEnd> {
  const start = (runner: PlanRunner) => runner.startRun(session, plan, { runId });
  return executeRun(plan.id, async () => ({ session, start }));
}

interface PreparedWork {
  session: ChatSession;
  /** Resolves when the run has ended. */
  start(runner: PlanRunner): Promise<void>;
  /** For a run that has not begun. */
  giveUp?(): Promise<void>;
}

function executeRun(testPlanId: string, prepare: () => Promise<PreparedWork>): Promise<PlanRunEnd> {
  const earlier = latestRuns.get(testPlanId);
  const run = new PlanRun(testPlanId);
  latestRuns.set(testPlanId, run);
  return run.execute(prepare, earlier);
}

/** Ends the plan's run, whoever has started it, or what its agent is saying. Resolves when nothing of it works any more. */
export async function stopPlanRun(testPlanId: string): Promise<void> {
  const { run } = appStore.get(latestRunOf(testPlanId));
  await Promise.all([
    latestRuns.get(testPlanId)?.stop(),
    stopRunnersOf(testPlanId),
    run?.status === 'running' ? stopRunner(run.sessionId) : undefined,
    stopRunsElsewhere(testPlanId),
  ]);
}
onStopWanted(testPlanId => void stopPlanRun(testPlanId));

// Whoever else deletes a plan takes its page away, from which its run could be stopped.
appStore.sub(testPlansAtom, () => {
  for (const testPlanId of latestRuns.keys()) {
    const { run } = appStore.get(latestRunOf(testPlanId));
    const listed = run && appStore.get(testPlansAtom)[run.projectId];
    const isMissing = listed && !listed.some(({ id }) => id === testPlanId);
    if (isMissing && getRunPhase(testPlanId) === 'running') void stopIfDeleted(testPlanId);
  }
});

async function stopIfDeleted(testPlanId: string): Promise<void> {
  const { testPlans } = getPlatform().data;
  const isThere = await testPlans.get(testPlanId, { bypassCache: true }).then(Boolean, () => true);
  if (!isThere) await stopPlanRun(testPlanId);
}

const domainOf = ({ config }: ChatSession): string => URL.parse(config.initialUrl ?? '')?.hostname ?? '';

/** Of each plan the run that was asked for last. Only this one speaks for the plan. */
const latestRuns = new Map<string, PlanRun>();

/** For so long a plan shows that its run has just ended. */
const COMPLETED_MS = 500;

class PlanRun {
  readonly #testPlanId: string;
  readonly #stopping = new AbortController();
  /** Nobody waits any longer for what still works. */
  readonly #leaving = Promise.withResolvers<void>();
  readonly #ended = Promise.withResolvers<void>();
  #hasEnded = false;
  #sessionId: string | undefined;
  #runId: string | undefined;
  #giveUp: PreparedWork['giveUp'];
  #startedAt = Date.now();
  #domain = '';
  /** As its agent has announced it. */
  #end: Omit<PlanRunEnd, 'status'> = {};

  constructor(testPlanId: string) {
    this.#testPlanId = testPlanId;
  }

  async execute(prepare: () => Promise<PreparedWork>, earlier?: PlanRun): Promise<PlanRunEnd> {
    appStore.set(windowRunOf(this.#testPlanId), { startedAt: Date.now() });
    this.#show('starting');
    try {
      await earlier?.stop();
      await Promise.race([this.#work(prepare), this.#leaving.promise]);
    } catch (error) {
      // Whatever fails after a stop fails because of it.
      if (!this.#stopping.signal.aborted) {
        this.#note({ failure: failureText(error, 'The run could not be started.') });
      }
    }
    if (this.#sessionId) void forgetRunner(this.#sessionId);
    if (this.#runId) this.#end.run ??= await endAbandonedRun(this.#runId);
    else if (!this.#end.run) await this.#giveUp?.();
    this.#finish();
    const { run } = this.#end;
    if (run) this.#report(run);
    return { ...this.#end, status: this.#status };
  }

  /** Resolves when it touches the app no more, and its record says so. */
  async stop(): Promise<void> {
    if (this.#hasEnded) return;
    this.#show('idle');
    this.#stopping.abort();
    if (this.#sessionId) await stopRunner(this.#sessionId);
    else await within(STOP_PATIENCE_MS, this.#ended.promise);
    this.#leaving.resolve();
    await this.#ended.promise;
  }

  async #work(prepare: () => Promise<PreparedWork>): Promise<void> {
    const { signal } = this.#stopping;
    if (signal.aborted) return;
    const { session, start, giveUp } = await prepare();
    // Whoever has stopped it does not wait for a slow network.
    if (this.#hasEnded) return giveUp?.();
    this.#giveUp = giveUp;
    this.#note({ sessionId: session.id });
    const runner = await getOrCreateRunner(session);
    if (signal.aborted) return;
    this.#sessionId = session.id;
    this.#startedAt = Date.now();
    this.#domain = domainOf(session);
    this.#listenTo(runner);
    await start(runner);
  }

  #listenTo(runner: PlanRunner): void {
    runner.on('run:started', ({ runId }) => {
      this.#runId = runId;
      this.#show('running');
    });
    // It comes more than once, and the last one has everything.
    runner.on('run:completed', ({ run, runMemory }) => {
      this.#end.run = run;
      this.#end.memory = runMemory;
    });
    runner.on('session:error', ({ error }) => this.#note({ failure: error }));
    runner.on('auth:required', () => this.#note({ failure: 'Sign in to run this plan.' }));
  }

  #finish(): void {
    this.#show(this.#end.run ? 'completed' : 'idle');
    this.#hasEnded = true;
    this.#ended.resolve();
    setTimeout(() => {
      if (this.#isLatest && getRunPhase(this.#testPlanId) === 'completed') {
        setRunPhase(this.#testPlanId, 'idle');
      }
    }, COMPLETED_MS);
  }

  #report({ id, sessionId, testPlanId, status, stepResults = [] }: TestPlanV2Run): void {
    const seconds = Math.round((Date.now() - this.#startedAt) / 1000);
    if (this.#stopping.signal.aborted) {
      const properties = { reason: 'user_cancelled', duration_sec_at_abandon: seconds };
      trackEvent('test_run_abandoned', sessionId, properties);
      return;
    }
    const findings = stepResults.filter(
      step => !step.synthesized && (step.status === 'failed' || step.status === 'warning'),
    );
    trackEvent('test_run_completed', sessionId, {
      run_id: id,
      target_domain: this.#domain,
      test_plan_id: testPlanId,
      outcome: status === 'passed' || status === 'error' ? status : 'failed',
      duration_sec: seconds,
      findings_count: findings.length,
    });
  }

  get #status(): PlanRunEnd['status'] {
    const status = this.#end.run?.status;
    if (status && status !== 'running') return status;
    return this.#stopping.signal.aborted ? 'cancelled' : 'error';
  }

  get #isLatest(): boolean {
    return latestRuns.get(this.#testPlanId) === this;
  }

  #note(facts: Partial<WindowRun>): void {
    if (this.#hasEnded) return;
    if (facts.failure) this.#end.failure = facts.failure;
    if (this.#isLatest) appStore.set(windowRunOf(this.#testPlanId), run => run && { ...run, ...facts });
  }

  /** A run that is over, or that was stopped, changes nothing any more. */
  #show(phase: Exclude<RunPhase, 'pending'>): void {
    if (this.#isLatest && !this.#hasEnded && !this.#stopping.signal.aborted) {
      setRunPhase(this.#testPlanId, phase);
    }
  }
}
