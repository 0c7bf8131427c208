import { type MessageAddedEvent, type PlanRunner, type StartRunOptions, within } from '@zorvanta/engine-core';
import {
  type AttachmentMeta,
  applyCredentialRoleOverrides,
  type ChatSession,
  newId,
  resolveCredentialRoleScope,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { pageSettings } from '../bridge/pageSettings.ts';
import { showRunAction } from '../runs/latestRuns.ts';
import { learnFromRun } from '../runs/learnedValues.ts';
import { endLostRun, holdRun, letRunGo } from '../runs/runsUnderWay.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { notificationService } from '../state/notifications.ts';
import { demandCredentials } from './credentialCheck.ts';
import { takeAnswersAlong } from './earlierAnswers.ts';
import { refusalText, toEngineErrorMessage } from './engineClient.ts';
import { demandReach } from './reach.ts';
import { hasRunEnded, RunCompletion, TIDYING_MS } from './runCompletion.ts';
import { reportMessage, reportRunEnd, reportRunStart } from './runReports.ts';
import { LEAVING_PATIENCE_MS, WebRuntimeBase } from './webRuntimeBase.ts';

interface RunUnderWay {
  id: string;
  plan: TestPlanRecord;
  options: StartRunOptions;
  completion: RunCompletion<TestPlanV2Run>;
  /** The engine has begun to act. What it did cannot be done again unasked. */
  hasActed: boolean;
  /** The engine may be at it, whatever the page believes. */
  mayWork: boolean;
  /** Its end was announced. */
  isTold: boolean;
}

const WORK = new Set(['message:added', 'action:progress', 'screencast:frame']);

/** The agent of one plan, at work on an engine elsewhere: runs the plan, or talks about it. */
export class WebRunnerRuntime extends WebRuntimeBase implements PlanRunner {
  protected readonly engineSessionKind = 'runner';
  #run: RunUnderWay | undefined;

  protected override extraSessionFields({
    id: sessionId,
    kind: sessionKind,
    title: sessionTitle,
  }: ChatSession) {
    return { sessionId, sessionKind, sessionTitle };
  }

  async sendMessage(
    session: ChatSession,
    testPlan: TestPlanRecord,
    text: string,
    attachments: AttachmentMeta[] = [],
  ): Promise<void> {
    demandReach(session.config, testPlan);
    const body = { text, testPlan, ...(attachments.length > 0 && { attachments }) };
    await this.withAccounts(async () => {
      if (await this.ask(session, '/runner-message', body, 'Failed to send message')) await this.untilIdle();
    });
  }

  /** A run that the chat's record names as the active one goes on; any other begins. */
  async startRun(
    session: ChatSession,
    testPlan: TestPlanRecord,
    options: StartRunOptions = {},
  ): Promise<void> {
    const plan = applyCredentialRoleOverrides(testPlan, options.credentialRoleOverrides ?? []);
    const isGoingOn = options.runId !== undefined && options.runId === session.activeRunId;
    if (!isGoingOn) {
      demandReach(session.config, plan);
      await demandCredentials(session.projectId, [plan]);
    }
    this.scopeOfRoles = poolNames => resolveCredentialRoleScope([plan], poolNames);
    const first = this.#begin(plan, options, options.runId);
    try {
      if (isGoingOn) return await this.#goOn(first);
      await this.#takeAnswersAlong(session, first);
      if (await this.#attempt(session, first, true)) return;
      letRunGo(first.id);
      // It would hold the project.
      await endLostRun(first.id, 'error', 'The engine lost this run before it began.').catch(() => {});
      await this.#attempt(session, this.#begin(plan, options), false);
    } finally {
      if (this.#run) await this.#leave(this.#run);
    }
  }

  async #takeAnswersAlong(session: ChatSession, { id, plan }: RunUnderWay): Promise<void> {
    const { messages, secrets } = await takeAnswersAlong(session, { id, testPlanId: plan.id });
    for (const secret of secrets) this.lease.secrets.add(secret);
    for (const message of messages) this.emit('message:added', { sessionId: session.id, message });
  }

  #begin(plan: TestPlanRecord, options: StartRunOptions, id = newId('run')): RunUnderWay {
    const completion = new RunCompletion({
      endEvent: 'run:completed',
      stallLimitMs: pageSettings.runStallLimitMs,
      // Another run of the same plan has nothing to say here.
      async readEnd() {
        const run = await getPlatform().data.testPlanRuns.get(id, { bypassCache: true });
        return run && hasRunEnded(run) ? run : undefined;
      },
    });
    this.completion = completion;
    this.#run = { id, plan, options, completion, hasActed: false, mayWork: false, isTold: false };
    return this.#run;
  }

  /** False when it may be tried once more. */
  async #attempt(session: ChatSession, run: RunUnderWay, mayRepeat: boolean): Promise<boolean> {
    const { id, plan } = run;
    // A page that comes after this one has to find it, whatever the engine does with it.
    holdRun({ id, testPlanId: plan.id });
    await this.record({ activeRunId: id });
    this.beginTurn();
    reportRunStart(session, plan);
    try {
      const { initialMemory, credentialRoleOverrides = [] } = run.options;
      const body = {
        ...{ testPlan: plan, runId: id },
        ...(initialMemory && { initialMemory }),
        ...(credentialRoleOverrides.length > 0 && { credentialRoleOverrides }),
      };
      // Once it is sent, the engine may be at it, whatever the page hears.
      run.mayWork = true;
      const response = await this.begin(session, '/run', body, mayRepeat);
      if (!response) return true;
      if (response.status === 404) {
        await this.loseForgottenSession();
        return this.#finish(run, false);
      }
      if (!response.ok) throw new Error(await refusalText(response, 'Failed to start run'));
      await this.noteTaken();
      run.completion.noteWork();
    } catch (error) {
      reportRunEnd(this.sessionId, undefined);
      await this.fail(toEngineErrorMessage(error));
      return true;
    }
    return this.#finish(run, mayRepeat);
  }

  /** The page that began it has gone away. */
  async #goOn(run: RunUnderWay): Promise<void> {
    await this.goOnWithWork('run');
    run.mayWork = this.isRunning;
    await this.#finish(run, false);
  }

  async #finish(run: RunUnderWay, mayRepeat: boolean): Promise<boolean> {
    const result = await run.completion.ended;
    if (result === 'left') return true;
    if ('failure' in result) {
      const { failure, isLost } = result;
      if (isLost && !run.hasActed && mayRepeat) return false;
      reportRunEnd(this.sessionId, undefined);
      // First of all: the engine writes that the user has stopped it.
      if (!isLost && this.engine) await within(LEAVING_PATIENCE_MS, this.engine.delete());
      const record = await endLostRun(run.id, 'error', failure, ['running', 'cancelled']).catch(() => null);
      if (record) this.emit('run:completed', { sessionId: this.sessionId, run: record, runMemory: {} });
      if (isLost) await this.tellLoss(failure);
      else await this.fail(failure);
      return true;
    }
    const { plan, options } = run;
    const { sessionId } = this;
    const { projectId, testPlanId } = result.end;
    // First in the record: the next page must not tell of it again.
    await this.record({ activeRunId: null });
    reportRunEnd(sessionId, result.end);
    appStore.set(showRunAction, result.end);
    // Its record alone has told how it ended.
    if (!run.isTold) this.emit('run:completed', { sessionId, run: result.end, runMemory: {} });
    if (!options.suppressNotifications) {
      const target = { projectId, testPlanId };
      notificationService.showTestRunComplete(sessionId, plan.title, result.end, target);
    }
    await learnFromRun(result.end);
    if (this.engine) await within(TIDYING_MS, this.untilIdle());
    run.mayWork = this.isRunning;
    return true;
  }

  /** However it has ended: the engine rests before others get its accounts. */
  async #leave(run: RunUnderWay): Promise<void> {
    run.completion.settle('left');
    this.#run = this.completion = undefined;
    const stopped = run.mayWork ? this.engine?.rest() : undefined;
    const returned = this.lease.release('run-terminal', stopped);
    if (this.isRunning) await this.endTurn({ terminationReason: 'error', endKind: 'error' });
    await this.record({ activeRunId: null });
    // Until then the next page would have to do it.
    void Promise.all([stopped, returned]).then(() => letRunGo(run.id));
  }

  protected react(type: string, payload: Record<string, unknown>): boolean {
    const run = this.#run;
    if (type === 'message:added') {
      reportMessage(payload as unknown as MessageAddedEvent, this.lease.secrets);
    }
    if (type === 'run:started' || type === 'run:completed' || type === 'run:status') {
      return run !== undefined && this.#hearOfRun(run, type, payload);
    }
    if (!run) return true;
    run.completion.noteRun(type, payload);
    if (WORK.has(type)) {
      run.hasActed = true;
      run.completion.noteWork();
    }
    if (type === 'memory:updated') run.options.onMemoryUpdate?.(payload.memory as Record<string, string>);
    if (type === 'session:error') run.completion.noteRest(String(payload.error));
    return true;
  }

  /** Whether it is the run that was asked for. Others of the same plan have nothing to say here. */
  #hearOfRun(run: RunUnderWay, type: string, payload: Record<string, unknown>): boolean {
    const { runId, startedAt } = payload as { runId?: string; startedAt?: number };
    const told = payload.run as TestPlanV2Run | undefined;
    if ((told?.id ?? runId) !== run.id) return false;
    const { id: testPlanId, projectId } = run.plan;
    // By the engine's clock, as its other records.
    const createdAt = startedAt ?? Date.now();
    const record: TestPlanV2Run = {
      ...{ id: run.id, testPlanId, projectId, status: 'running', stepResults: [] },
      ...{ createdAt, updatedAt: createdAt },
      ...told,
      sessionId: this.sessionId,
    };
    payload.run = record;
    appStore.set(showRunAction, record);
    if (!told || !hasRunEnded(told)) return true;
    if (type === 'run:completed') run.isTold = true;
    run.completion.settle({ end: record });
    return true;
  }
}
