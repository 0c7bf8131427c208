// Runs of plans. They live as long as the window: pages read atoms and call these.
import { type PlanRunner, type StartRunOptions, within } from '@zorvanta/engine-core';
import type { CredentialRoleOverride, TestPlanV2Run } from '@zorvanta/shared-types';
import { appStore } from '../store/appStore.ts';
import { failureText } from '../store/failureText.ts';
import { getRunPhase, type RunPhase, setRunPhase, type WindowRun, windowRunOf } from '../store/runs.ts';
import { showToast } from '../store/toasts.ts';
import { learnFromRun } from './learnedValues.ts';
import { preparePlanRun } from './planChats.ts';
import {
  getOrCreateRunner,
  removeRunners,
  STOP_PATIENCE_MS,
  stopRunner,
  stopRunnersOf,
} from './runnerRegistry.ts';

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
  /** As it is stored. None when the run did not begin. */
  run?: TestPlanV2Run;
  /** Why it did not begin, or what went wrong on the way, in words for the user. */
  failure?: string;
}

/** One run from the request for it to its last record, also within a batch. Never fails. */
export function runPlan(testPlanId: string, options: StartRunOptions = {}): Promise<PlanRunEnd> {
  const run = new PlanRun(testPlanId, latestRuns.get(testPlanId));
  latestRuns.set(testPlanId, run);
  return run.execute(options);
}

/** Ends the plan's run, or what its agent is saying. Resolves when nothing of it works any more. */
export async function stopPlanRun(testPlanId: string): Promise<void> {
  await Promise.all([latestRuns.get(testPlanId)?.stop(), stopRunnersOf(testPlanId)]);
}

/** Of each plan the run that was asked for last. Only this one speaks for the plan. */
const latestRuns = new Map<string, PlanRun>();

/** For so long a plan shows that its run has just ended. */
const COMPLETED_MS = 500;

class PlanRun {
  readonly #testPlanId: string;
  readonly #earlier: PlanRun | undefined;
  readonly #stopping = new AbortController();
  readonly #ended = Promise.withResolvers<void>();
  #hasEnded = false;
  #sessionId: string | undefined;
  #end: PlanRunEnd = {};

  constructor(testPlanId: string, earlier: PlanRun | undefined) {
    this.#testPlanId = testPlanId;
    this.#earlier = earlier;
  }

  async execute(options: StartRunOptions): Promise<PlanRunEnd> {
    appStore.set(windowRunOf(this.#testPlanId), { startedAt: Date.now() });
    this.#show('starting');
    try {
      await this.#earlier?.stop();
      await Promise.race([this.#work(options), this.#ended.promise]);
    } catch (error) {
      this.#note({ failure: failureText(error, 'The run could not be started.') });
    }
    this.#finish();
    const { run } = this.#end;
    if (run) await learnFromRun(run);
    return this.#end;
  }

  async stop(): Promise<void> {
    if (this.#hasEnded) return;
    this.#show('idle');
    this.#stopping.abort();
    if (this.#sessionId) await stopRunner(this.#sessionId);
    else await within(STOP_PATIENCE_MS, this.#ended.promise);
    this.#finish();
  }

  async #work(options: StartRunOptions): Promise<void> {
    const { signal } = this.#stopping;
    if (signal.aborted) return;
    const { session, plan, earlierSessionId } = await preparePlanRun(this.#testPlanId);
    void removeRunners(({ id }) => id === earlierSessionId);
    this.#note({ sessionId: session.id });
    const runner = await getOrCreateRunner(session);
    if (signal.aborted) return;
    this.#sessionId = session.id;
    this.#listenTo(runner);
    await runner.startRun(session, plan, options);
  }

  #listenTo(runner: PlanRunner): void {
    runner.on('run:started', () => this.#show('running'));
    // It comes more than once, and the last one has everything.
    runner.on('run:completed', ({ run }) => {
      this.#end.run = run;
    });
    runner.on('session:error', ({ error }) => this.#note({ failure: error }));
    runner.on('auth:required', () => this.#note({ failure: 'Sign in to run this plan.' }));
  }

  #finish(): void {
    if (this.#hasEnded) return;
    this.#show(this.#end.run ? 'completed' : 'idle');
    this.#hasEnded = true;
    this.#ended.resolve();
    setTimeout(() => {
      if (this.#isLatest && getRunPhase(this.#testPlanId) === 'completed') {
        setRunPhase(this.#testPlanId, 'idle');
      }
    }, COMPLETED_MS);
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
  #show(phase: RunPhase): void {
    if (this.#isLatest && !this.#hasEnded && !this.#stopping.signal.aborted) {
      setRunPhase(this.#testPlanId, phase);
    }
  }
}
