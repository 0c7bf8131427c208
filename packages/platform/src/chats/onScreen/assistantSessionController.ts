import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { objectUrlRegistry } from '../../media/objectUrls.ts';
import { messageScreenshotUrlsAtom } from '../../media/screenshots.ts';
import { renewProjectAction } from '../../projects/projects.ts';
import { chatRepo } from '../../records/index.ts';
import { llmAccessAtom } from '../../state/account.ts';
import { appStore } from '../../state/appStore.ts';
import { chatNotes } from '../messages/chatNotes.ts';
import { MessageSender, type SendingChat } from '../sending/messageSender.ts';
import { recallOutgoingMessages } from '../sending/outgoingMessages.ts';
import { cacheChatSessionAction, chatSessionCacheAtom } from '../tabs/chatSessions.ts';
import { chatTabsOfProjectAtom, clearDraftFlagAction } from '../tabs/chatTabs.ts';
import { isUnstoredChat } from '../tabs/newChats.ts';
import { type AgentNews, type ChatAgent, HEARD_EVENTS } from '../turns/chatAgent.ts';
import { getAgentOrchestrator } from '../turns/chatAgents.ts';
import { followOtherWindows } from '../turns/otherWindowsTurns.ts';
import { showChatAction } from '../turns/turnEndings.ts';
import { noteCutOffTurns } from '../turns/turnsUnderWay.ts';
import {
  type AssistantSessionAction,
  assistantSessionReducer,
  initialSessionState,
} from './assistantSessionState.ts';
import { resolveChatSession } from './resolveChatSession.ts';

interface LoadedAgent {
  /** It may take longer than the chat itself. */
  agent?: Promise<ChatAgent | undefined>;
}

/** One chat while it is on the screen: loads it and follows its agent. `sender` does what the user asks for. */
export class AssistantSessionController implements SendingChat {
  readonly stateAtom;
  readonly projectId: string;
  readonly sender = new MessageSender(this);
  readonly #requestedSessionId: string;
  readonly #loadViews: (messages: readonly ChatMessage[]) => Promise<void>;
  #agent: ChatAgent | undefined;
  #closed = AbortSignal.abort();
  #loading: Promise<LoadedAgent> | undefined;
  /** Shows before it is stored, and even when it cannot be: what the user writes there must not go to another chat. */
  readonly #isNew: boolean;

  /** `loadViews` fetches what draws these messages, so that a long chat does not show in pieces. */
  constructor(
    projectId: string,
    requestedSessionId: string,
    loadViews: (messages: readonly ChatMessage[]) => Promise<void>,
  ) {
    this.projectId = projectId;
    this.#loadViews = loadViews;
    this.#requestedSessionId = requestedSessionId;
    const known = appStore.get(chatSessionCacheAtom)[requestedSessionId];
    const { draftSessionIds } = appStore.get(chatTabsOfProjectAtom)(projectId);
    const isUnused = draftSessionIds.includes(requestedSessionId) || isUnstoredChat(requestedSessionId);
    this.#isNew = known !== undefined && isUnused;
    this.stateAtom = atom(initialSessionState(known, this.#isNew));
  }

  get state() {
    return appStore.get(this.stateAtom);
  }

  dispatch(action: AssistantSessionAction): void {
    appStore.set(this.stateAtom, state => assistantSessionReducer(state, action));
  }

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
    const closing = new AbortController();
    this.#closed = closing.signal;
    this.#agent = undefined;
    this.#loading = undefined;
    if (!this.#isNew) this.dispatch({ type: 'loading-started' });
    this.#begin(closing.signal).catch(error => {
      if (closing.signal.aborted) return;
      if (this.#isNew) {
        recallOutgoingMessages(this.#requestedSessionId);
        this.fail('This chat is not ready yet. Send a message to try again.', error);
        return;
      }
      console.error('[chat] Loading failed:', error);
      this.dispatch({ type: 'loading-failed' });
    });
    return () => closing.abort();
  }

  /** Resolves when the chat can take messages. What has failed is tried again. */
  ready(): Promise<LoadedAgent> {
    if (this.#loading) return this.#loading;
    const loading = this.#load(this.#closed);
    this.#loading = loading;
    loading.catch(() => {
      if (this.#loading === loading) this.#loading = undefined;
    });
    return loading;
  }

  async renew(): Promise<void> {
    const { session } = this.state;
    if (!session) return;
    await appStore.set(renewProjectAction, this.projectId);
    this.setSession(await resolveChatSession(this.projectId, session.id));
  }

  async #begin(closed: AbortSignal): Promise<void> {
    const { agent } = await this.ready();
    const { session } = this.state;
    if (closed.aborted || !session) return;
    if (!(await agent)) return recallOutgoingMessages(session.id);
    await modelKey(closed);
    if (!closed.aborted) await this.sender.sendWaiting(session);
  }

  async #load(closed: AbortSignal): Promise<LoadedAgent> {
    const session = await resolveChatSession(this.projectId, this.#requestedSessionId);
    this.setSession(session);
    if (closed.aborted) return {};
    appStore.set(showChatAction, session.id);
    closed.addEventListener('abort', () => appStore.set(showChatAction, null));
    const stopHearing = chatNotes.on('message:added', event => {
      if (event.sessionId === session.id) this.dispatch({ type: 'message:added', event });
    });
    closed.addEventListener('abort', stopHearing);
    followOtherWindows(session.id, closed, messages => this.dispatch({ type: 'messages-found', messages }));
    // What an agent at work adds while the stored messages are being read is merged with them. A new one takes a while to
    // begin, and has nothing to add before that.
    const agent = this.getAgent();
    await noteCutOffTurns();
    const messages = await chatRepo.listMessages(session.id, { withOutlines: false });
    await this.#loadViews(messages);
    if (!closed.aborted) this.dispatch({ type: 'messages-loaded', messages });
    return { agent };
  }

  /** From now on it is heard. The user is told when it cannot be started. */
  async getAgent(): Promise<ChatAgent | undefined> {
    const { session } = this.state;
    if (this.#agent || !session) return this.#agent;
    const closed = this.#closed;
    try {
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

  #hear(news: AgentNews): void {
    this.dispatch(news);
    this.sender.hear(news);
    if (news.type !== 'message:added') return;
    const { message, screenshotBase64 } = news.event;
    if (screenshotBase64) showScreenshot(message.id, screenshotBase64);
    if (message.role === 'user') {
      appStore.set(clearDraftFlagAction, { projectId: this.projectId, sessionId: message.sessionId });
    }
  }
}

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
