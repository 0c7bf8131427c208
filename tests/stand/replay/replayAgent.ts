/*
 * Plays recorded turns in place of a working chat agent: it stores the messages and pictures and
 * emits the events that a chat listens to. `installReplayAgents` registers an orchestrator that
 * keeps one agent per session. A message or a bootstrap picks a turn, `#play` walks through its
 * events, and `#playEvent` hands what must be kept to `#add`. Each turn has its own abort signal,
 * which `stop` sets and which is read between events and after pauses.
 */
import { type FindingsCheckpointData, TypedEmitter } from '@zorvanta/engine-core';
import {
  type AgentOrchestrator,
  appStore,
  type ChatAgent,
  type ChatAgentEvents,
  chatRepo,
  getPlatform,
  llmAccessAtom,
  setAgentOrchestrator,
} from '@zorvanta/platform';
import {
  type AttachmentMeta,
  type ChatMessage,
  type ChatSession,
  type ChildInfo,
  newId,
} from '@zorvanta/shared-types';
import { LivePictures } from './livePictures.ts';
import { drawPagePicture } from './pagePicture.ts';
import { type RecordedEvent, type RecordedTurn, recordedTurnFor } from './recordedTurns.ts';

/** Has the operations and events of a lead agent, and plays recorded turns. */
export class ReplayAgent extends TypedEmitter<ChatAgentEvents> implements ChatAgent {
  readonly #sessionId: string;
  readonly #stepMs: number;
  readonly #pictures: LivePictures;
  /**
   * Tells whether the user sends the same text again, which lets a lost connection recover on the
   * second try.
   */
  #lastText: string | undefined;
  /**
   * `ended` settles after the turn has emitted its idle status, so whoever awaits it sees the turn
   * completely over.
   */
  #turn: { stopping: AbortController; ended: Promise<void> } | undefined;

  constructor(sessionId: string, stepMs: number) {
    super();
    this.#sessionId = sessionId;
    this.#stepMs = stepMs;
    this.#pictures = new LivePictures(this, sessionId);
  }

  get isRunning(): boolean {
    // An aborted turn no longer counts as running, even while its current event is still
    // finishing.
    return this.#turn !== undefined && !this.#turn.stopping.signal.aborted;
  }

  async sendMessage(session: ChatSession, text: string, attachments: AttachmentMeta[] = []): Promise<void> {
    // A message during a turn interrupts it. Waiting for `stop` puts the idle status of the old
    // turn before the new message in the chat.
    if (this.isRunning) {
      this.emit('session:interrupt-requested', { sessionId: this.#sessionId, reason: 'user-followup' });
      await this.stop('user_followup');
    }
    // As an agent that has found no password in it
    await this.#add({ role: 'user', text, passwords: [], ...(attachments.length > 0 && { attachments }) });
    // Compared before the field is overwritten, and by exact text: "lost" and then "Lost" is no
    // second try.
    const isSecondTry = text === this.#lastText;
    this.#lastText = text;
    await this.#play(session, recordedTurnFor(text, isSecondTry));
  }

  async startBootstrap(session: ChatSession): Promise<void> {
    const known = await chatRepo.listMessages(this.#sessionId, { withOutlines: false });
    // The start address stands in for the user's first message, unless the chat already has one. A
    // repeated bootstrap therefore adds no second one.
    if (!known.some(({ role }) => role === 'user')) {
      await this.#add({ role: 'user', text: session.config.initialUrl });
    }
    await this.#play(session, recordedTurnFor('checkout'));
  }

  async stop(_reason?: string): Promise<void> {
    const turn = this.#turn;
    // Without a turn there is no event either. With one, 'session:stopped' goes out first and the
    // idle status follows from `#play`.
    if (!turn) return;
    turn.stopping.abort();
    this.emit('session:stopped', { sessionId: this.#sessionId });
    await turn.ended;
  }

  async truncateBeforeResubmit(): Promise<void> {}

  #play(session: ChatSession, { events, endKind = 'completed' }: RecordedTurn): Promise<void> {
    const sessionId = this.#sessionId;
    const stopping = new AbortController();
    const run = async () => {
      this.emit('session:status-changed', { sessionId, status: 'running' });
      for (const [place, event] of events.entries()) {
        if (stopping.signal.aborted) break;
        await this.#playEvent(session, event, place + 1, stopping.signal);
      }
      // Cleared before the idle status goes out, so a listener that reads `isRunning` at that
      // moment gets false.
      this.#turn = undefined;
      // Stops the pictures of children that never reported, as after a stop in the middle.
      this.#pictures.end();
      const wasStopped = stopping.signal.aborted;
      // A stop outranks what the recording says. Otherwise 'max_iterations' stays visible in
      // `endKind` alone, with 'completed' as the reason.
      this.emit('session:status-changed', {
        sessionId,
        status: 'idle',
        terminationReason: wasStopped ? 'user_stopped' : endKind === 'error' ? 'error' : 'completed',
        endKind: wasStopped ? 'user_stopped' : endKind,
      });
    };
    const ended = run();
    this.#turn = { stopping, ended };
    return ended;
  }

  /**
   * `stepIndex` is the event's place in the turn, counted from 1 over all kinds of events. After
   * one message and two spawns, the first action has number 4. Token counts and errors take no
   * pause.
   */
  async #playEvent(
    session: ChatSession,
    event: RecordedEvent,
    stepIndex: number,
    stopped: AbortSignal,
  ): Promise<void> {
    const sessionId = this.#sessionId;
    if (event.kind === 'tokens') {
      this.emit('context:updated', { sessionId, tokenCount: event.count });
      await chatRepo.updateSessionFields(sessionId, { lastTokenCount: event.count });
      return;
    }
    if (event.kind === 'error') {
      const { error, recovery } = event;
      this.emit('session:error', { sessionId, error, recovery });
      return;
    }
    if (event.kind === 'message') {
      const { kind: _kind, ...recorded } = event;
      // One new prefix serves the whole message, so references to the same issue within it still
      // agree.
      const message = withOwnIssues(recorded, newId('issue'));
      await pause(this.#stepMs, stopped);
      // A stop during the pause drops the message before anything of it is stored.
      if (stopped.aborted) return;
      // The findings may lie under `data` or directly in the arguments. Their pictures are saved
      // first, so they exist when the message is announced.
      await storeIssuePictures(session.projectId, message.actionArgs?.data ?? message.actionArgs);
      await this.#add(message);
      const about = message.actionArgs?.childAgent as ChildInfo | undefined;
      // Comes after `#add`, so the chat has the child's report before its screencast stops.
      if (message.actionName === 'child_completed') this.#pictures.end(about?.id);
      return;
    }
    const { actionName, args, page, child } = event;
    const progress = { actionName, intent: String(args.intent), stepIndex };
    if (child) await this.#pictures.show(child, page);
    this.emit('action:progress', {
      sessionId,
      action: { ...progress, status: 'started' },
      childAgent: child,
    });
    await pause(this.#stepMs, stopped);
    // A stop here leaves the action at 'started': no message is stored and no 'completed' follows.
    if (stopped.aborted) return;
    const screenshot = await drawPagePicture(page);
    const step = { role: 'system', actionName, actionArgs: args, stepIndex, childAgent: child } as const;
    await this.#add(step, { projectId: session.projectId, screenshot });
    this.emit('action:progress', {
      sessionId,
      action: { ...progress, status: 'completed' },
      childAgent: child,
    });
  }

  /** Like an agent, stores a message and its picture before it announces them. */
  async #add(
    fields: Pick<ChatMessage, 'role'> & Partial<ChatMessage>,
    picture?: { projectId: string; screenshot: string },
  ): Promise<void> {
    const sessionId = this.#sessionId;
    // The own fields come after the spread, so a recording cannot set the id, session or time of a
    // message.
    const message: ChatMessage = {
      ...fields,
      id: newId('msg'),
      sessionId,
      timestamp: Date.now(),
      hasScreenshot: picture !== undefined,
    };
    if (picture) {
      const { projectId, screenshot: base64 } = picture;
      await getPlatform().imageStorage.save({
        type: 'message',
        projectId,
        sessionId,
        messageId: message.id,
        base64,
      });
    }
    await chatRepo.addMessage(message);
    this.emit('message:added', { sessionId, message, screenshotBase64: picture?.screenshot });
  }
}

/** The same recording may play several times, and each time its issues are others. */
const withOwnIssues = <Message extends object>(message: Message, prefix: string): Message =>
  JSON.parse(JSON.stringify(message).replaceAll('issue_replay', prefix));

/** Agents store them with the issue, long before they present their findings. */
async function storeIssuePictures(projectId: string, data: unknown): Promise<void> {
  // Messages without arguments or without reported issues end up with an empty list.
  const { reported_issues: issues = [] } = (data ?? {}) as Partial<FindingsCheckpointData>;
  for (const { id: issueId, title, hasScreenshot } of issues) {
    if (!hasScreenshot) continue;
    const base64 = await drawPagePicture(title);
    await getPlatform().imageStorage.save({ type: 'issue', projectId, issueId, base64 });
  }
}

/**
 * Resolves on time or on abort and never rejects, so callers must read the signal afterwards to
 * know which it was.
 */
function pause(ms: number, stopped: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, ms);
    stopped.addEventListener('abort', () => {
      clearTimeout(timer);
      resolve();
    });
  });
}

/** Chats wait for one before they begin. */
function pretendKey(): void {
  // Also ends the recursion: the `set` below calls this function again through the subscription,
  // and then the key is there.
  if (appStore.get(llmAccessAtom).hasKey) return;
  appStore.set(llmAccessAtom, access => ({ ...access, initialized: true, hasKey: true }));
}

/** Gives every chat of this page an agent that plays recordings, one event each `stepMs`. */
export function installReplayAgents({ stepMs = 700, needsKey = false } = {}): AgentOrchestrator {
  const agents = new Map<string, ReplayAgent>();
  const orchestrator: AgentOrchestrator = {
    async getOrCreateAgent(sessionId) {
      const agent = agents.get(sessionId) ?? new ReplayAgent(sessionId, stepMs);
      agents.set(sessionId, agent);
      return agent;
    },
    // Creates nothing, in contrast to `getOrCreateAgent`.
    getExistingAgent: sessionId => agents.get(sessionId) ?? null,
    removeAgent(sessionId) {
      // Not awaited: the session is free at once, and a new agent can be made while the old turn
      // winds down.
      void agents.get(sessionId)?.stop();
      agents.delete(sessionId);
    },
  };
  setAgentOrchestrator(orchestrator);
  if (!needsKey) {
    pretendKey();
    // Sets the flag again whenever the app's state falls back to having no key.
    appStore.sub(llmAccessAtom, pretendKey);
  }
  return orchestrator;
}
