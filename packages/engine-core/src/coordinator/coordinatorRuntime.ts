import type { AttachmentMeta, ChatMessage, ChatSession, TraceEntry } from '@zorvanta/shared-types';
import type { AgentDependencies } from '../contracts/coordinator.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type {
  AgentSessionEvents,
  MessageAddedEvent,
  SilenceNudge,
  StopReason,
} from '../contracts/runtime.ts';
import { messageOf } from '../errors/errorText.ts';
import { within } from '../ground/abort.ts';
import { loopVisionEscalationChatEnabled } from '../ground/featureFlags.ts';
import { type MessageHost, postUserMessage } from '../ground/postMessage.ts';
import type { LanguageModel, ToolSet } from '../llm/modelClient.ts';
import { BaseRuntime } from '../runtime/baseRuntime.ts';
import { COORDINATOR_TOOL_SET, saveVerifiedMemory } from '../tools/coordinatorToolDefs.ts';
import { toToolSet } from '../tools/defineTool.ts';
import { answeredBesideWork } from './answers/besideWork.ts';
import { workOnMessage } from './carryOut.ts';
import { withHeldAccounts } from './chat/heldAccounts.ts';
import { noteUnderstood } from './chat/judgedWords.ts';
import { noteMessage } from './chat/latency.ts';
import { withNamedSecrets } from './chat/namedSecrets.ts';
import { takeBackFrom } from './chat/takeBack.ts';
import { setUserProvidedTestEmail } from './chat/testEmail.ts';
import { hideTypedSecrets } from './chat/typedCredentials.ts';
import { ChatState, type UserRequest } from './chatState.ts';
import { answeredByGuardrail, countStructuralLoopBlock } from './hearing/guardrails.ts';
import { isStopReply } from './hearing/stopReply.ts';
import { takeUpMessage } from './hearing/takeUpMessage.ts';
import type { LeadAgent } from './lead.ts';
import { Patience } from './patience.ts';
import { answerBesideOthers, isAwaitedBesideOthers } from './resuming/besideOthers.ts';
import { takeInChildResults, waitForChildResult } from './sending/background.ts';
import { takeInRunCounts } from './sending/runCounts.ts';
import { countRunningBackground } from './sending/slots.ts';
import { dispatch } from './tools/dispatch.ts';
import { CoordinatorTurn } from './turn.ts';
import { liveTurn, type TurnRequest } from './turnLife.ts';
import { TurnLine } from './turnLine.ts';
import { startWelcomeBootstrap, whyNoWelcome } from './welcome.ts';

/**
 * The lead agent of one chat, which the user talks to. The class holds what it remembers, and functions in the folders
 * beside it do the work: `carryOut.ts` is the way of a message through them.
 */
export class CoordinatorRuntime extends BaseRuntime<AgentDependencies> implements LeadAgent {
  /** The latest one. Between two turns it is over. */
  turn = new CoordinatorTurn();
  readonly chat = new ChatState();
  readonly maxConcurrentChildren: number;
  /** With all that is waited for outside of this agent. */
  readonly patience: Patience;
  readonly #line = new TurnLine();
  readonly #messages: MessageHost;
  #lastMessageAt = 0;
  /** All messages so far are in the chat, or did not get there. */
  #posted: Promise<void> = Promise.resolve();

  constructor(sessionId: string, deps: AgentDependencies) {
    const patience = new Patience();
    super(sessionId, patience.limit(deps));
    this.patience = patience;
    Object.assign(this.baseDeps, withHeldAccounts(this.baseDeps, this.chat.heldAccounts));
    Object.assign(this.baseDeps, withNamedSecrets(this, this.baseDeps));
    this.baseDeps.isForeignAccount = name => this.chat.foreignAccounts?.names.has(name) === true;
    Object.assign(this.turn, { isOver: true }).end();
    // It is itself the supervisor of its children.
    this.supervisorEnabled = false;
    this.maxConcurrentChildren = deps.maxConcurrentChildren ?? 4;
    // A new message gets into the chat also while the last turn is given up.
    this.#messages = {
      sessionId,
      persistMessage: message => deps.chatRepo.addMessage(message),
      emit: (event, payload) => this.emit(event, payload),
    };
    this.on('message:added', ({ message }) => noteMessage(this, message));
  }

  // ---- What the chat asks for

  /** The message is stored first of all, whatever becomes of it: the chat takes it back otherwise. */
  async sendMessage(
    session: ChatSession,
    text: string,
    attachments: AttachmentMeta[] = [],
    smartActionEntryId?: string,
  ): Promise<void> {
    let request: UserRequest = { text, attachments, smartActionEntryId };
    const message = this.postUserMessage(text, attachments).then(posted => {
      request.messageId = posted.id;
      // It has to work while no model answers.
      if (isStopReply(text)) noteUnderstood(this, posted);
      this.chat.newRequests.add(request);
      return posted;
    });
    if (isAwaitedBesideOthers(this)) {
      const isTaken = await answerBesideOthers(this, session, await message, request);
      // It belongs to the turn at work, and ends with that.
      if (isTaken) return this.#line.wait(async () => {});
    }
    const turn = this.inLine(session, {
      message,
      isAnsweredAside: posted => answeredBesideWork(this, session, posted, request),
      isAnswered: async stored => {
        request = await takeUpMessage(this, stored, request);
        return answeredByGuardrail(this, stored, request);
      },
      work: (turn, stored) => workOnMessage(this, turn, stored, request),
    });
    await Promise.all([message, turn]);
  }

  async startBootstrap(session: ChatSession): Promise<void> {
    const { sessionId, turn } = this;
    const error = turn.isOver ? whyNoWelcome(session) : 'Already running';
    if (error) return void this.emit('session:error', { sessionId, error });
    await this.inLine(session, { work: (_turn, stored) => startWelcomeBootstrap(this, stored) });
  }

  /** Resolves when the turn has ended, which takes 5 seconds at most. A message that waits gets no turn either. */
  override async stop(reason?: StopReason): Promise<void> {
    if (reason !== 'user_followup') this.#line.dropWaitingTurn();
    // The loop must not begin another iteration while others hear of the end.
    this.runState.beginStop(reason);
    this.turn.end();
    await super.stop(reason);
  }

  async truncateBeforeResubmit(session: ChatSession, messageTimestamp: number): Promise<void> {
    this.#line.dropWaitingTurn();
    this.#makeWay(this.turn);
    await this.#line.wait(() => takeBackFrom(this, session, messageTimestamp));
  }

  setUserProvidedTestEmail(email: string): Promise<void> {
    return setUserProvidedTestEmail(this, email);
  }

  /** Agents read passwords off pictures, and what they tell goes on to notifications and recordings. */
  override emit<Name extends keyof AgentSessionEvents>(
    event: Name,
    payload: AgentSessionEvents[Name],
  ): boolean {
    const { message } = payload as Partial<MessageAddedEvent>;
    return super.emit(event, message?.role === 'user' ? payload : hideTypedSecrets(this, payload));
  }

  /** Each at a time of its own, by which the conversation knows whether it holds the message. */
  async postUserMessage(text: string, attachments?: readonly AttachmentMeta[]): Promise<ChatMessage> {
    this.#lastMessageAt = Math.max(Date.now(), this.#lastMessageAt + 1);
    const earlier = this.#posted;
    const message = postUserMessage(this.#messages, text, attachments, this.#lastMessageAt);
    this.#posted = Promise.allSettled([earlier, message]).then(() => {});
    // Whoever reads the chat for this one has to find those before it, too.
    await within(LONGEST_POST_MS, earlier);
    return message;
  }

  // ---- One turn at a time

  /** Only here a turn begins and ends. A newer message stops the turn at work and takes the place of any that waits. */
  async inLine(session: ChatSession, request: TurnRequest): Promise<void> {
    const { turn } = this;
    const isIdle = turn.isOver;
    // First the chat hears of the message, or it takes the end of the turn for the user's last word.
    const fate = request.message?.then(
      async posted => ((await request.isAnsweredAside?.(posted)) ? 'answered' : 'taken'),
      () => 'lost',
    );
    const ended = this.#line.takeTurn(
      async () => (isIdle || (await fate) !== 'answered') && liveTurn(this, session, request),
    );
    if (!fate || (await fate) === 'taken') this.#makeWay(turn);
    await ended;
  }

  /** The user has written on, so nobody needs to be told that the turn was stopped. */
  #makeWay({ signal }: CoordinatorTurn): void {
    if (signal.aborted) return;
    this.chat.isInterrupted = true;
    const { sessionId } = this;
    if (this.isRunning) this.emit('session:interrupt-requested', { sessionId, reason: 'user-followup' });
    void this.stop('user_followup');
  }

  // ---- What the loop asks of an agent

  override get runtimeName(): string {
    return 'CoordinatorRuntime';
  }
  override get model(): LanguageModel {
    return this.baseDeps.coordinatorModel ?? this.baseDeps.model;
  }
  override get readsUser(): boolean {
    return true;
  }
  override loopVisionEscalationActive(): boolean {
    return loopVisionEscalationChatEnabled();
  }
  override getToolSet(): ToolSet {
    return this.chat.memoryWritebackEnabled ? TOOLS_WITH_MEMORY : COORDINATOR_TOOL_SET;
  }
  override endRun(): void {
    const { sessionId } = this;
    this.log('info', 'CoordinatorRuntime', 'endRun: emitting session:status-changed idle', { sessionId });
    super.endRun();
  }
  override handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return dispatch(this, call, context);
  }
  /** This agent has the conversation, and the next time it is stored whole again: nothing that is under way ends for it. */
  override async persistConversationTrace(session: ChatSession, trace: TraceEntry[]): Promise<void> {
    try {
      await super.persistConversationTrace(session, trace);
    } catch (error) {
      const details = { error: messageOf(error) };
      this.log('error', 'CoordinatorRuntime', 'The conversation could not be stored', details);
    }
  }
  override async onIterationStart(trace: TraceEntry[]): Promise<void> {
    await takeInChildResults(this, trace);
    await takeInRunCounts(this, trace);
  }
  override hasBackgroundWork(): boolean {
    return countRunningBackground(this.turn) > 0;
  }
  override waitForBackgroundWork(): Promise<void> {
    return waitForChildResult(this);
  }
  override onLoopForceBlock(_session: ChatSession, message: string): void {
    countStructuralLoopBlock(this, message);
  }
  override isWaitingForUser(): boolean {
    return this.turn.isPaused || this.turn.answeredWait !== undefined;
  }
  override nudgeAfterSilence(): SilenceNudge {
    const text =
      'You stopped without responding. Please continue with your task, or tell the user in a few words how it went.';
    return { text, showsApp: false };
  }
}

const LONGEST_POST_MS = 1000;

const TOOLS_WITH_MEMORY: ToolSet = { ...COORDINATOR_TOOL_SET, ...toToolSet([saveVerifiedMemory]) };
