/*
 * Holds the state of one chat in an atom and changes it only through the reducer. `open` starts a
 * load and returns the function that ends it; one abort signal per opening ties together the
 * listeners and the waiting steps. The load resolves the session, starts to follow the agent,
 * merges the stored messages and finally lets the sender send what is waiting. News from the agent
 * goes to the reducer first, then to the sender.
 */
import {
  appStore,
  type ChatAgent,
  cacheChatSessionAction,
  chatNotes,
  chatRepo,
  chatSessionCacheAtom,
  clearDraftFlagAction,
  getAgentOrchestrator,
  llmAccessAtom,
  messageScreenshotUrlsAtom,
  noteCutOffTurns,
  objectUrlRegistry,
  recallOutgoingMessages,
  showChatAction,
} from '@zorvanta/platform';
import type { ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import {
  type AgentNews,
  type AssistantSessionAction,
  assistantSessionReducer,
  HEARD_EVENTS,
  initialSessionState,
} from './assistantSessionState.ts';
import { MessageSender, type SendingChat } from './messageSender.ts';
import { resolveChatSession } from './resolveChatSession.ts';
import { loadCards } from './responses.tsx';

/** One chat while it is on the screen: loads it and follows its agent. `sender` does what the user asks for. */
export class AssistantSessionController implements SendingChat {
  readonly stateAtom;
  readonly projectId: string;
  /**
   * Field initialisers run before the constructor's body, so `projectId` and `stateAtom` are not
   * set yet when the sender receives this object. It may keep the reference but not read them
   * while it is being constructed.
   */
  readonly sender = new MessageSender(this);
  readonly #requestedSessionId: string;
  #agent: ChatAgent | undefined;
  /**
   * Aborted from the start: before `open` has run, `getAgent` may return an agent but does not
   * follow it.
   */
  #closed = AbortSignal.abort();

  constructor(projectId: string, requestedSessionId: string) {
    this.projectId = projectId;
    this.#requestedSessionId = requestedSessionId;
    // A session shown before is available at once, with its last token count. `loading` begins as
    // 'under way' all the same.
    const known = appStore.get(chatSessionCacheAtom)[requestedSessionId];
    this.stateAtom = atom(initialSessionState(known));
  }

  get state() {
    return appStore.get(this.stateAtom);
  }

  dispatch(action: AssistantSessionAction): void {
    appStore.set(this.stateAtom, state => assistantSessionReducer(state, action));
  }

  /**
   * Updates the chat on the screen and the cache from which the next controller for this session
   * starts.
   */
  setSession(session: ChatSession): void {
    this.dispatch({ type: 'session-set', session });
    appStore.set(cacheChatSessionAction, session);
  }

  fail(message: string, error: unknown): void {
    console.error(`[chat] ${message}`, error);
    this.dispatch({ type: 'failed', error: message });
  }

  /** Returns what ends it. The agent goes on with its work. */
  open(): () => void {
    // A new signal for each opening, so that trying again cannot revive or end the listeners of
    // another attempt.
    const closing = new AbortController();
    this.#closed = closing.signal;
    // Forgotten so that `getAgent` attaches listeners under the new signal; those of the previous
    // opening end with the old one.
    this.#agent = undefined;
    this.dispatch({ type: 'loading-started' });
    this.#load(closing.signal).catch(error => {
      console.error('[chat] Loading failed:', error);
      if (!closing.signal.aborted) this.dispatch({ type: 'loading-failed' });
    });
    return () => closing.abort();
  }

  async #load(closed: AbortSignal): Promise<void> {
    const session = await resolveChatSession(this.projectId, this.#requestedSessionId);
    // Has to stand directly before the listeners are added, with no wait between: a signal that is
    // already aborted does not fire again, and they would never be removed.
    if (closed.aborted) return;
    // Must come before `getAgent`, which reads the session from the state and returns nothing
    // without it.
    this.setSession(session);
    appStore.set(showChatAction, session.id);
    closed.addEventListener('abort', () => appStore.set(showChatAction, null));
    const stopHearing = chatNotes.on('message:added', event => {
      if (event.sessionId === session.id) this.dispatch({ type: 'message:added', event });
    });
    closed.addEventListener('abort', stopHearing);
    // What an agent at work adds while the stored messages are being read is merged with them. A new one takes a while to
    // begin, and has nothing to add before that.
    const agent = this.getAgent();
    await noteCutOffTurns();
    const messages = await chatRepo.listMessages(session.id, { withOutlines: false });
    await loadCards(messages);
    if (closed.aborted) return;
    this.dispatch({ type: 'messages-loaded', messages });

    // `getAgent` reports its own failure and yields undefined, so a missing agent does not make
    // the load fail: the messages are already shown, and the outgoing ones are recalled.
    if (!(await agent)) return recallOutgoingMessages(session.id);
    await modelKey(closed);
    // The wait for a key also ends when the chat is closed, so this has to be asked again before
    // anything is sent.
    if (!closed.aborted) await this.sender.sendWaiting(session);
  }

  /** From now on it is heard. The user is told when it cannot be started. */
  async getAgent(): Promise<ChatAgent | undefined> {
    const { session } = this.state;
    // A failed start leaves `#agent` unset, so the next call tries again.
    if (this.#agent || !session) return this.#agent;
    const closed = this.#closed;
    try {
      // Two calls can wait here at once. The first to return stores the agent and adds the
      // listeners; the second finds the same agent and leaves, so no event is heard twice. A chat
      // closed meanwhile adds none.
      const agent = await getAgentOrchestrator()?.getOrCreateAgent(session.id);
      // Another call may have been quicker.
      if (!agent || closed.aborted || agent === this.#agent) return agent;
      this.#agent = agent;
      for (const type of HEARD_EVENTS) {
        const stopFollowing = agent.on(type, event => {
          if (event.sessionId === session.id) this.#hear({ type, event } as AgentNews);
        });
        closed.addEventListener('abort', stopFollowing);
      }
      return agent;
    } catch (error) {
      this.fail('The agent could not be started. Send a message to try again.', error);
      return undefined;
    }
  }

  /**
   * The state is updated before the sender hears the news, so whatever the sender reads from it
   * already includes this event.
   */
  #hear(news: AgentNews): void {
    this.dispatch(news);
    this.sender.hear(news);
    if (news.type !== 'message:added') return;
    const { message, screenshotBase64 } = news.event;
    if (screenshotBase64) showScreenshot(message.id, screenshotBase64);
    // A message from the user means the chat is no longer an unused draft.
    if (message.role === 'user') {
      appStore.set(clearDraftFlagAction, { projectId: this.projectId, sessionId: message.sessionId });
    }
  }
}

/** Nothing starts by itself before there is a key to start it with. */
async function modelKey(closed: AbortSignal): Promise<void> {
  // Being closed counts as an answer too; otherwise a chat closed without a key would wait
  // forever.
  const isThere = () => appStore.get(llmAccessAtom).hasKey || closed.aborted;
  if (isThere()) return;
  await new Promise<void>(resolve => {
    const check = () => {
      if (!isThere()) return;
      stopWatching();
      resolve();
    };
    const stopWatching = appStore.sub(llmAccessAtom, check);
    // Both the store and the signal call `check`. Whichever comes second finds the promise
    // settled, and resolving it again has no effect.
    closed.addEventListener('abort', check);
  });
}

function showScreenshot(messageId: string, base64: string): void {
  const url = objectUrlRegistry.createFromBase64(`screenshot:${messageId}`, base64);
  // Builds on the current map, so screenshots of other messages stay; a second one for the same
  // message replaces its entry.
  appStore.set(messageScreenshotUrlsAtom, urls => ({ ...urls, [messageId]: url }));
}
