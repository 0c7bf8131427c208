// From the request for a run to the first question to its model: admission, then the stages of the start as one list.
import { applyCredentialRoleOverrides, type ChatSession, type TestPlanRecord } from '@zorvanta/shared-types';
import { speaksOfAccount } from '../../accounts/accountWords.ts';
import { statedPasswordsIn, withoutStatedPasswords } from '../../accounts/statedPasswords.ts';
import type { StartRunOptions } from '../../contracts/runner.ts';
import { messageOf } from '../../errors/errorText.ts';
import { unlessAborted, within } from '../../ground/abort.ts';
import { killSwitchEnabled } from '../../ground/featureFlags.ts';
import { normalizeEnvKey } from '../../plans/planAddresses.ts';
import { surfaceOf } from '../../runtime/startState.ts';
import { REDACTED } from '../../sinks/hiding.ts';
import { DEFAULT_MAX_ITERATIONS } from '../../sinks/sinkEvents.ts';
import { EXTENSION_HINT } from '../../supervision/supervisorPrompt.ts';
import { attemptConcludingRunComplete } from '../end/concludingTurn.ts';
import { endRun, freeBrowser, type RunEnd } from '../end/endRun.ts';
import { PlanRun, type PlanTurn, type Runner } from '../planRun.ts';
import { openRecord } from '../runRecord.ts';
import { withStatedChecks } from '../steps/statedChecks.ts';
import { stagesUnderWay } from './startBudget.ts';
import { prepare, startAddress } from './startStages.ts';

/** Resolves when the run has ended or may not begin, and rejects only when it cannot be recorded. */
export async function startRun(
  runtime: Runner,
  given: ChatSession,
  authoredPlan: TestPlanRecord,
  options: StartRunOptions,
): Promise<void> {
  const wanted = applyCredentialRoleOverrides(authoredPlan, options.credentialRoleOverrides ?? []);
  const plan = { ...wanted, steps: withStatedChecks(wanted.steps) };
  const { hasBegun } = await runtime.admission.admit('start_run', () => runtime.beginRun());
  if (!hasBegun) return;
  const run = await openRun(runtime, given, { plan, authoredPlan, options });
  if (!run) return;

  const end: RunEnd = { hasTouchedBrowser: false };
  try {
    await prepare(run, end);
    if (!run.isDecided) await execute(run, end);
  } catch (error) {
    end.failure = { error };
  }
  await endRun(run, end);
  const isInUse = () => runtime.isRunning && runtime.browserSessionId === run.session.id;
  const undo = () => void (isInUse() || freeBrowser(run).catch(() => {}));
  for (const stage of stagesUnderWay(run)) stage.then(undo, undo);
}

// ---- The record

type Request = Pick<PlanRun, 'plan' | 'authoredPlan' | 'options'>;

/** Nothing when the run was stopped before its record was stored. */
async function openRun(runtime: Runner, given: ChatSession, request: Request): Promise<PlanRun | undefined> {
  const { plan, options } = request;
  announceRequest(runtime, given, plan);
  const record = await openRecord(runtime, given, plan, options).catch((error: unknown) => {
    const { code } = (error ?? {}) as { code?: string };
    runtime.log('warn', 'RunnerRuntime', 'startRun:refused', { code, error: messageOf(error) });
    runtime.endRun();
    throw error;
  });
  if (!record) {
    runtime.endRun();
    return undefined;
  }
  const run = new PlanRun(runtime, {
    ...request,
    session: given,
    record,
    signal: runtime.runAbortSignal!,
    appHost: killSwitchEnabled('GROUNDED_EXPECTATIONS')
      ? normalizeEnvKey(given.config.appUnderTestOrigin ?? startAddress(given, plan))
      : '',
  });
  runtime.run = run;
  runtime.browserSessionId = given.id;
  // What the model's calls cost is counted for the run.
  runtime.runState._currentRunId = record.id;
  runtime.unattendedRun = true;
  runtime.emailState.forgetTest();
  runtime.emit('run:started', { sessionId: given.id, runId: record.id, startedAt: record.createdAt });
  return run;
}

function announceRequest({ baseDeps, secrets }: Runner, { id }: ChatSession, plan: TestPlanRecord): void {
  const { title } = plan;
  const steps = plan.steps.map(({ text }) => text);
  // Whatever the run tells repeats them.
  for (const { secret } of steps.flatMap(statedPasswordsIn)) secrets.noteSecret(secret);
  // What else is a password shows only when it is typed, and diagnostics can do without it.
  const told = steps.map(text => (speaksOfAccount(text) ? REDACTED : text));
  baseDeps.sink.emit({
    kind: 'user_action',
    ts: Date.now(),
    sessionId: id,
    action: 'run_test_plan',
    targetId: plan.id,
    metadata: withoutStatedPasswords(secrets.hideIn({ title, stepCount: steps.length, steps: told })),
  });
}

// ---- The loop

async function execute(run: PlanRun, end: RunEnd): Promise<void> {
  const { runtime, session, plan } = run;
  const { maxIterationsPerTurn, extensionPath } = session.config;
  const loop = runtime.runLoop({
    ...surfaceOf(session),
    session,
    maxIterations: maxIterationsPerTurn ?? DEFAULT_MAX_ITERATIONS,
    taskDescription: `Executing test plan "${plan.title}"`,
    supervisorHints: extensionPath ? EXTENSION_HINT : undefined,
  });
  end.loop = await endsWithStop(run, loop);
  await attemptConcludingRunComplete(run, end.loop);
}

/** Work finds its way out of a stop by itself, unless a store or the app hangs. */
export async function endsWithStop<T>({ signal }: PlanTurn, work: Promise<T>): Promise<T> {
  try {
    return await unlessAborted(signal, () => work);
  } catch (error) {
    if (signal.aborted) await within(STOP_PATIENCE_MS, Promise.allSettled([work]));
    throw error;
  }
}

const STOP_PATIENCE_MS = 5000;
