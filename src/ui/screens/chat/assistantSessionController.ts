import {
  addOutgoingMessage,
  appStore,
  type ChatAgent,
  type ChatDraft,
  cacheChatSessionAction,
  changeChatDraftAction,
  chatActivityOf,
  chatDraftOfSessionAtom,
  chatNotes,
  chatRepo,
  chatSessionCacheAtom,
  clearDraftFlagAction,
  deliverMessage,
  duringTurn,
  EMPTY_DRAFT,
  filesOf,
  getAgentOrchestrator,
  isUnnamedChat,
  llmAccessAtom,
  messageScreenshotUrlsAtom,
  noteCutOffTurns,
  objectUrlRegistry,
  outgoingOfSessionAtom,
  projectByIdAtom,
  recallOutgoingMessages,
  resumeOutgoingMessages,
  setChatTitleOverrideAction,
  showChatAction,
  trackEvent,
  uniqueChatTitleAction,
} from '@zorvanta/platform';
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { quickChatTitle } from '../../parts/project/chatTitle.ts';
import { shownAs } from '../../parts/transcript/turnBlocks.ts';
import {
  type AgentNews,
  type AssistantSessionAction,
  assistantSessionReducer,
  HEARD_EVENTS,
  initialSessionState,
} from './assistantSessionState.ts';
import { deleteMessagesFrom } from './deleteMessagesFrom.ts';
import { resolveChatSession } from './resolveChatSession.ts';
import { TurnLatency } from './turnLatency.ts';
import { TurnOutcomes } from './turnOutcomes.ts';

/** One chat while it is on the screen: loads it, follows its agent, and carries out what the user asks for. */
export class AssistantSessionController {
  readonly stateAtom;
  readonly #projectId: string;
  readonly #requestedSessionId: string;
  readonly #latency = new TurnLatency();
  readonly #outcomes = new TurnOutcomes();
  #agent: ChatAgent | undefined;
  #closed = AbortSignal.abort();
  /** The user has stopped a turn that is yet to begin. */
  #isStopWanted = false;

  constructor(projectId: string, requestedSessionId: string) {
    this.#projectId = projectId;
    this.#requestedSessionId = requestedSessionId;
    const known = appStore.get(chatSessionCacheAtom)[requestedSessionId];
    this.stateAtom = atom(initialSessionState(known));
  }

  get #state() {
    return appStore.get(this.stateAtom);
  }

  get #targetType() {
    return appStore.get(projectByIdAtom)(this.#projectId)?.targetType ?? 'web';
  }

  #dispatch(action: AssistantSessionAction): void {
    appStore.set(this.stateAtom, state => assistantSessionReducer(state, action));
  }

  #fail(message: string, error: unknown): void {
    console.error(`[chat] ${message}`, error);
    this.#dispatch({ type: 'failed', error: message });
  }

  /** Returns what ends it. The agent goes on with its work. */
  open(): () => void {
    const closing = new AbortController();
    this.#closed = closing.signal;
    this.#agent = undefined;
    this.#dispatch({ type: 'loading-started' });
    this.#load(closing.signal).catch(error => {
      console.error('[chat] Loading failed:', error);
      if (!closing.signal.aborted) this.#dispatch({ type: 'loading-failed' });
    });
    return () => closing.abort();
  }

  async #load(closed: AbortSignal): Promise<void> {
    const session = await resolveChatSession(this.#projectId, this.#requestedSessionId);
    if (closed.aborted) return;
    this.#setSession(session);
    appStore.set(showChatAction, session.id);
    closed.addEventListener('abort', () => appStore.set(showChatAction, null));
    const stopHearing = chatNotes.on('message:added', event => {
      if (event.sessionId === session.id) this.#dispatch({ type: 'message:added', event });
    });
    closed.addEventListener('abort', stopHearing);
    // Both at once: what the agent adds while the stored messages are being read is merged with them.
    const [agent, messages] = await Promise.all([
      this.#followAgent(session, closed),
      noteCutOffTurns().then(() => chatRepo.listMessages(session.id, { withOutlines: false })),
    ]);
    if (closed.aborted) return;
    this.#dispatch({ type: 'messages-loaded', messages });

    if (!agent) return recallOutgoingMessages(session.id);
    await modelKey(closed);
    if (closed.aborted) return;
    await this.#startWaitingWork(session, agent).catch(error => this.#takeBack(session, error));
  }

  async #followAgent(session: ChatSession, closed: AbortSignal): Promise<ChatAgent | undefined> {
    try {
      const agent = await getAgentOrchestrator()?.getOrCreateAgent(session.id);
      if (!agent || closed.aborted || agent === this.#agent) return agent;
      for (const type of HEARD_EVENTS) {
        const stopFollowing = agent.on(type, event => {
          if (event.sessionId === session.id) this.#handle({ type, event } as AgentNews);
        });
        closed.addEventListener('abort', stopFollowing);
      }
      this.#agent = agent;
      return agent;
    } catch (error) {
      this.#fail('The agent could not be started. Send a message to try again.', error);
      return undefined;
    }
  }

  #handle(news: AgentNews): void {
    this.#dispatch(news);
    this.#outcomes.hear(news);
    if (news.type === 'message:added') {
      const { message, screenshotBase64 } = news.event;
      if (screenshotBase64) showScreenshot(message.id, screenshotBase64);
      if (message.role === 'user') {
        appStore.set(clearDraftFlagAction, { projectId: this.#projectId, sessionId: message.sessionId });
      } else {
        this.#latency.finish('visible_result', { role: message.role, actionName: message.actionName });
      }
    } else if (news.type === 'session:error') {
      this.#latency.finish('error', { error: news.event.error });
    } else if (news.type === 'session:status-changed' && news.event.status === 'running') {
      if (this.#isStopWanted) void this.#agent?.stop('user_stopped');
      this.#isStopWanted = false;
    }
  }

  /** What a new chat begins with, or what was under way when the page went away. */
  async #startWaitingWork(session: ChatSession, agent: ChatAgent): Promise<void> {
    const { bootstrapSource, bootstrapStartedAt } = session.routingContext ?? {};
    const awaitsBootstrap = bootstrapSource === 'welcome_url_form' && !bootstrapStartedAt;
    if (!awaitsBootstrap || this.#state.messages.length > 0) {
      const [first] = appStore.get(outgoingOfSessionAtom)(session.id);
      if (first) await this.#nameChat(session, first.text);
      return resumeOutgoingMessages(session);
    }
    await this.#lookAround(session, agent);
  }

  async #lookAround(session: ChatSession, agent: ChatAgent): Promise<void> {
    const log = (error: unknown) => console.error('[chat] The first look around:', error);
    await duringTurn(session.id, async () => {
      const routingContext = { ...session.routingContext, bootstrapStartedAt: Date.now() };
      const started = { ...session, routingContext };
      this.#setSession(started);
      await chatRepo.updateSessionFields(session.id, { routingContext }).catch(log);
      await agent.startBootstrap?.(started).catch(log);
    });
  }

  #setSession(session: ChatSession): void {
    this.#dispatch({ type: 'session-set', session });
    appStore.set(cacheChatSessionAction, session);
  }

  /** Sends what stands in the message box. Resolves when the turn that it starts has ended. */
  async sendDraft(): Promise<void> {
    const { session } = this.#state;
    if (!session) return;
    // What stands there now, not what was last drawn: a second click finds it empty.
    const { text, attachments } = appStore.get(chatDraftOfSessionAtom)(session.id);
    if (!text.trim()) return;
    trackEvent('coordinator_started', session.id, {
      entry_path: 'chat',
      prompt_length: text.trim().length,
      has_attachments: attachments.length > 0,
      target_type: this.#targetType,
    });
    const sending = this.#send(session, { text: text.trim(), attachments }, () =>
      this.#nameChat(session, text),
    );
    appStore.set(changeChatDraftAction, { sessionId: session.id, change: () => EMPTY_DRAFT });
    await sending;
  }

  /** `prepare` runs when the message can no longer be lost, and before the agent gets it. */
  async #send(session: ChatSession, draft: ChatDraft, prepare?: () => Promise<void>): Promise<void> {
    this.#isStopWanted = false;
    this.#dispatch({ type: 'error-forgotten' });
    this.#latency.begin(session.id, draft.text);
    this.#outcomes.messageSent(session.id, () => ({
      target_type: this.#targetType,
      plan_id_present: this.#state.messages.some(bringsPlan),
    }));
    const message = addOutgoingMessage(session.id, draft);
    try {
      await prepare?.();
      if (!this.#agent) await this.#followAgent(session, this.#closed);
      await deliverMessage(this.#state.session ?? session, message);
    } catch (error) {
      this.#takeBack(session, error);
    }
  }

  #takeBack(session: ChatSession, error: unknown): void {
    recallOutgoingMessages(session.id);
    this.#fail('Your message was not sent. It is back in the message box.', error);
  }

  /** Before the agent starts, because it stores the session's record as it finds it. */
  async #nameChat(session: ChatSession, firstText: string): Promise<void> {
    const desired = quickChatTitle(firstText);
    if (!isUnnamedChat(session) || !desired) return;
    const { id: sessionId, projectId } = session;
    const title = await appStore.set(uniqueChatTitleAction, { projectId, sessionId, desired });
    appStore.set(setChatTitleOverrideAction, { sessionId, title });
    const named = await chatRepo.updateSessionTitle(sessionId, title).catch(() => null);
    if (named) this.#setSession(named);
  }

  async stop(): Promise<void> {
    const { session } = this.#state;
    if (!session) return;
    recallOutgoingMessages(session.id);
    // What is still under way is with the agent, which has not begun.
    this.#isStopWanted = appStore.get(outgoingOfSessionAtom)(session.id).length > 0;
    await this.#agent?.stop('user_stopped');
  }

  /** Sends a changed version of an earlier message and forgets everything that came after it. */
  async resubmitFrom(messageId: string, text: string): Promise<void> {
    const { session, messages } = this.#state;
    const edited = messages.find(message => message.id === messageId);
    const agent = this.#agent;
    if (!edited || !session || !agent) return;
    await this.#send(session, { text, attachments: filesOf(edited) }, async () => {
      // The agent first: should it fail to forget, the messages are all still there.
      await agent.truncateBeforeResubmit(session, edited.timestamp);
      await deleteMessagesFrom(this.#projectId, session.id, edited.timestamp);
      this.#dispatch({ type: 'truncated', timestamp: edited.timestamp });
    });
  }

  /** Begins the last turn anew, or lets the agent go on from where it is. */
  async resume(how: 'again' | 'onward'): Promise<void> {
    const { session, messages } = this.#state;
    if (!session || appStore.get(chatActivityOf(session.id)).isRunning) return;
    if (how === 'onward') return this.#send(session, { text: 'Continue', attachments: [] });
    const requests = messages.filter(message => shownAs(message) === 'request');
    // The first look around is no answer to a message: the agent writes the address into the chat by itself.
    const wasFirstLook =
      session.routingContext?.bootstrapSource === 'welcome_url_form' && requests.length < 2;
    if (wasFirstLook && this.#agent) return this.#lookAround(session, this.#agent);
    const request = requests.at(-1);
    if (request?.text) await this.#send(session, { text: request.text, attachments: filesOf(request) });
  }
}

const bringsPlan = ({ role, actionArgs }: ChatMessage): boolean =>
  role === 'model' &&
  Boolean(actionArgs?.savedTestPlanId || actionArgs?.draftTestCase || actionArgs?.testPlanId);

/** Nothing starts by itself before there is a key to start it with. */
async function modelKey(closed: AbortSignal): Promise<void> {
  const isThere = () => appStore.get(llmAccessAtom).hasKey || closed.aborted;
  if (isThere()) return;
  await new Promise<void>(resolve => {
    const check = () => {
      if (!isThere()) return;
      stopWatching();
      resolve();
    };
    const stopWatching = appStore.sub(llmAccessAtom, check);
    closed.addEventListener('abort', check);
  });
}

function showScreenshot(messageId: string, base64: string): void {
  const url = objectUrlRegistry.createFromBase64(`screenshot:${messageId}`, base64);
  appStore.set(messageScreenshotUrlsAtom, urls => ({ ...urls, [messageId]: url }));
}
