/*
 * Plays runs of test plans and answers questions about them without a working agent. `startRun`
 * lets the plan's title choose an ending, walks the steps, and stores and announces the record,
 * while `sendMessage` adds one answer picked by words in the text. Both work inside `#during`,
 * which puts a running and an idle status around them and holds the abort signal that `stop` sets.
 * `#add` writes each message and marks it with the current run.
 */
import {
  type AgentSessionEvents,
  type PlanRunner,
  type StartRunOptions,
  TypedEmitter,
} from '@zorvanta/engine-core';
import { chatRepo, getPlatform, setRunners, storeRun } from '@zorvanta/platform';
import {
  type AttachmentMeta,
  type ChatMessage,
  type ChatSession,
  newId,
  type PlanStep,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { drawPagePicture } from './pagePicture.ts';
import { type RecordedRun, recordedRunFor, stepResultsOf } from './recordedRuns.ts';

type Draft = Pick<ChatMessage, 'role'> & Partial<ChatMessage>;

/** Has the operations and events of the agent that runs plans, and plays runs of every outcome. */
export class ReplayRunner extends TypedEmitter<AgentSessionEvents> implements PlanRunner {
  readonly #session: ChatSession;
  readonly #stepMs: number;
  #turn: { stopping: AbortController; ended: Promise<void> } | undefined;
  /**
   * Set just while a run plays. Messages from `sendMessage` outside a run are therefore stored
   * without a run id.
   */
  #runId: string | undefined;

  constructor(session: ChatSession, stepMs: number) {
    super();
    this.#session = session;
    this.#stepMs = stepMs;
  }

  get isRunning(): boolean {
    return this.#turn !== undefined && !this.#turn.stopping.signal.aborted;
  }

  async startRun(
    { id: sessionId }: ChatSession,
    plan: TestPlanRecord,
    { runId = newId('run'), batchRunId, batchSeq }: StartRunOptions = {},
  ): Promise<void> {
    const recorded = recordedRunFor(plan);
    // A run in progress comes before the recorded refusal. Either way there is just an error
    // event: no record is stored and the status does not change.
    const refusal = this.isRunning ? 'Already running' : recorded.refusal;
    if (refusal) {
      this.emit('session:error', { sessionId, error: refusal });
      return;
    }
    await this.#during(async stopped => {
      const now = Date.now();
      const { id: testPlanId, projectId } = plan;
      const record: TestPlanV2Run = {
        ...{ id: runId, testPlanId, projectId, sessionId, batchRunId, batchSeq },
        ...{ status: 'running', origin: 'desktop', createdAt: now, updatedAt: now, stepResults: [] },
      };
      // Stored as a copy, because `#end` later writes the outcome into this same object.
      await storeRun({ ...record });
      this.#runId = runId;
      this.emit('run:started', { sessionId, runId, startedAt: now });
      await this.#add({ role: 'user', text: 'Run test plan', actionName: 'run_test_plan' });
      this.emit('screencast:started', { sessionId });
      const reached = await this.#playSteps(plan, recorded, stopped);
      // The signal is read after the last step, so a stop during the last pause still makes the
      // run a cancelled one.
      await this.#end(record, { plan, recorded, reached, wasStopped: stopped.aborted });
      // Cleared after `#end`, whose closing message still needs the id.
      this.#runId = undefined;
    });
  }

  async sendMessage(
    _session: ChatSession,
    plan: TestPlanRecord,
    text: string,
    attachments: AttachmentMeta[] = [],
  ): Promise<void> {
    await this.#during(async stopped => {
      await this.#add({ role: 'user', text, ...(attachments.length > 0 && { attachments }) });
      await this.#pause(stopped);
      // A stop during the pause leaves the question in the chat without an answer.
      if (!stopped.aborted) await this.#add(answerTo(text, plan));
    });
  }

  async stop(): Promise<void> {
    // 'session:stopped' goes out even when nothing is running. With a turn, the promise settles
    // after its idle status.
    this.#turn?.stopping.abort();
    this.emit('session:stopped', { sessionId: this.#session.id });
    await this.#turn?.ended;
  }

  async #during(work: (stopped: AbortSignal) => Promise<void>): Promise<void> {
    const { id: sessionId } = this.#session;
    const stopping = new AbortController();
    this.emit('session:status-changed', { sessionId, status: 'running' });
    const ended = work(stopping.signal);
    this.#turn = { stopping, ended };
    await ended;
    // Cleared before the idle status, so listeners can already start the next run.
    this.#turn = undefined;
    const reason = stopping.signal.aborted ? 'user_stopped' : 'completed';
    const end = { terminationReason: reason, endKind: reason } as const;
    this.emit('session:status-changed', { sessionId, status: 'idle', ...end });
  }

  /** Gives the last step that it came to. */
  async #playSteps(
    { steps }: TestPlanRecord,
    { isCutShort, isEndless }: RecordedRun,
    stopped: AbortSignal,
  ): Promise<number> {
    // Rounded up: a cut-short run of 5 steps plays 3.
    const last = isCutShort ? Math.ceil(steps.length / 2) : steps.length;
    let place = 0;
    // An endless run starts over after the last step until it is stopped. With 3 steps, `place` 4
    // plays the step at 4 % 3 = 1, which is number 2.
    while (!stopped.aborted && (place < last || isEndless)) {
      await this.#playStep(steps[place % steps.length]!, (place % steps.length) + 1, stopped);
      place += 1;
    }
    // Caps the laps of an endless run: 7 steps played of a plan with 3 give 3. A step that was
    // interrupted counts as reached, so a stop during step 2 gives 2.
    return Math.min(place, last);
  }

  async #playStep({ text, type }: PlanStep, planStepIndex: number, stopped: AbortSignal): Promise<void> {
    const { id: sessionId } = this.#session;
    const actionName = type === 'verify' ? 'wait_for' : 'click_at';
    const progress = { actionName, intent: text, stepIndex: planStepIndex, planStepIndex };
    // Cut to 40 characters, as the picture draws its heading on one line without wrapping. The
    // same picture serves as live frame and as the message's screenshot.
    const picture = await drawPagePicture(text.slice(0, 40), 'image/jpeg');
    this.emit('screencast:frame', { sessionId, data: picture, timestamp: 0 });
    this.emit('action:progress', { sessionId, action: { ...progress, status: 'started' } });
    await this.#pause(stopped);
    // The step then stays at 'started', and no message is stored for it.
    if (stopped.aborted) return;
    const actionArgs = { intent: text, planStepIndex, stepText: text };
    await this.#add({ role: 'system', actionName, actionArgs, stepIndex: planStepIndex }, picture);
    this.emit('action:progress', { sessionId, action: { ...progress, status: 'completed' } });
  }

  async #end(
    record: TestPlanV2Run,
    how: { plan: TestPlanRecord; recorded: RecordedRun; reached: number; wasStopped: boolean },
  ): Promise<void> {
    const { plan, reached, wasStopped } = how;
    // Replaces the recorded ending after a stop. It has no verdict, so the steps show just how far
    // the run came.
    const stopped = { word: '', status: 'cancelled', terminationReason: 'user_stopped' } as const;
    const recorded: RecordedRun = wasStopped ? stopped : how.recorded;
    const { status, terminationReason, summary, errorMessage } = recorded;
    const { id: runId, sessionId } = record;
    const stepResults = stepResultsOf(plan, recorded, { runId, reached });
    const now = Date.now();
    const words = { summary, errorMessage };
    // Changes the caller's object in place, so both copies stored below carry the outcome.
    Object.assign(record, { status, terminationReason, ...words, stepResults, endedAt: now, updatedAt: now });
    await storeRun({ ...record });
    // A stopped run gets no closing message. Otherwise the text is the summary, or the error
    // message for endings without one.
    if (!wasStopped) {
      const actionArgs = { status, summary, stepResults };
      await this.#add({
        role: 'model',
        text: summary ?? errorMessage,
        actionName: 'run_complete',
        actionArgs,
      });
    }
    this.emit('run:completed', { sessionId, run: { ...record }, runMemory: {} });
    this.emit('screencast:stopped', { sessionId, turnId: runId, actionMarkers: [] });
    // Read after the closing message was added, so the list includes it. The record is then stored
    // and announced a second time, now with its messages, and listeners must expect
    // 'run:completed' twice for one run.
    record.messages = await chatRepo.listMessages(sessionId, { withOutlines: false });
    await storeRun({ ...record });
    this.emit('run:completed', { sessionId, run: { ...record }, runMemory: {} });
  }

  /** Like an agent, stores a message and its picture before it announces them. */
  async #add(fields: Draft, screenshotBase64?: string): Promise<void> {
    const { id: sessionId, projectId } = this.#session;
    const id = newId('msg');
    const hasScreenshot = screenshotBase64 !== undefined;
    // `id`, `sessionId` and `runId` come after the spread and win over fields of the same name.
    const message = { ...fields, id, sessionId, timestamp: Date.now(), hasScreenshot, runId: this.#runId };
    if (screenshotBase64) {
      const picture = {
        type: 'message',
        projectId,
        sessionId,
        messageId: id,
        base64: screenshotBase64,
      } as const;
      await getPlatform().imageStorage.save(picture);
    }
    await chatRepo.addMessage(message);
    this.emit('message:added', { sessionId, message, screenshotBase64 });
  }

  /**
   * Resolves on time and on abort alike, which is why callers look at the signal next.
   */
  #pause(stopped: AbortSignal): Promise<void> {
    return new Promise(resolve => {
      const timer = setTimeout(resolve, this.#stepMs);
      stopped.addEventListener('abort', () => {
        clearTimeout(timer);
        resolve();
      });
    });
  }
}

/** "as admin" asks for another account, "add", "remove" and "change" for a change of the plan. */
function answerTo(text: string, { steps }: TestPlanRecord): Draft {
  const words = text.toLowerCase();
  const propose = (actionArgs: Record<string, unknown>): Draft => ({
    role: 'model',
    text: '',
    actionName: 'propose_update',
    actionArgs: { reason: 'You asked for it.', ...actionArgs },
  });
  // Matches on the lowered text: "run it as an admin" gives "admin". The word boundary keeps "has
  // admin" from matching.
  const role = /\bas (?:an? )?(\w+)/.exec(words)?.[1];
  // Gives -1 when no step signs in. A role in the text is then ignored and the words below decide.
  const login = steps.findIndex(({ authRole }) => authRole === 'login');
  if (role && login >= 0) {
    const actionArgs = { stepIndex: login + 1, role, credentialRole: role, temporary: true };
    return { role: 'model', text: '', actionName: 'run_with_credential_role', actionArgs };
  }
  const last = steps.length;
  const newStep = { type: 'action', text: 'Close the message about cookies' } as const;
  // The first word found wins: "add a step and remove the last" proposes just the new step, at
  // place 1. Removing and changing aim at the last step.
  if (words.includes('add')) return propose({ stepIndex: 1, action: 'add', newStep });
  if (words.includes('remove')) return propose({ stepIndex: last, action: 'remove' });
  if (words.includes('change')) return propose({ stepIndex: last, action: 'update', newStep });
  return { role: 'model', text: 'The cart kept **2 items** after the reload, and the plan expects 3.' };
}

/** Gives every plan of this page an agent that plays recordings, one step each `stepMs`. */
export function installReplayRunners({ stepMs = 700 } = {}): void {
  // Each call makes a new runner, so neither the turn nor the run id carries over from an earlier
  // one.
  setRunners(async session => new ReplayRunner(session, stepMs));
}
