// What the chat knows of its session, folded from what the agent announces.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { sortChatMessages, withMessage } from '../messages/chatMessages.ts';
import type { AgentNews } from '../turns/chatAgent.ts';

export interface AssistantSessionState {
  session: ChatSession | null;
  /** Sorted. */
  messages: ChatMessage[];
  loading: 'under way' | 'done' | 'failed';
  /** What the page could not do for the user. What an agent could not do stands in the chat. */
  error: string | null;
  /** Size of the conversation at the latest model call. */
  tokenCount: number;
}

/** `session` is there when the chat was shown before. An empty one has nothing to load. */
export function initialSessionState(
  session: ChatSession | null = null,
  isEmpty = false,
): AssistantSessionState {
  return {
    session,
    messages: [],
    loading: isEmpty ? 'done' : 'under way',
    error: null,
    tokenCount: session?.lastTokenCount ?? 0,
  };
}

export type AssistantSessionAction =
  | AgentNews
  | { type: 'session-set'; session: ChatSession }
  | { type: 'loading-started' | 'loading-failed' }
  | { type: 'messages-loaded'; messages: ChatMessage[] }
  /** Some of them may be known. */
  | { type: 'messages-found'; messages: ChatMessage[] }
  /** Everything from that time on is gone. */
  | { type: 'truncated'; timestamp: number }
  | { type: 'failed'; error: string }
  | { type: 'error-forgotten' };

export function assistantSessionReducer(
  state: AssistantSessionState,
  action: AssistantSessionAction,
): AssistantSessionState {
  switch (action.type) {
    case 'session-set':
      return {
        ...state,
        session: action.session,
        tokenCount: state.tokenCount || (action.session.lastTokenCount ?? 0),
      };
    case 'loading-started':
      return { ...state, loading: 'under way' };
    case 'loading-failed':
      return { ...state, loading: 'failed' };
    case 'messages-loaded':
      return {
        ...state,
        // The agent may have written while the stored messages were being read.
        messages: state.messages.reduce<ChatMessage[]>(withMessage, sortChatMessages(action.messages)),
        loading: 'done',
      };
    case 'messages-found': {
      const known = new Set(state.messages.map(({ id }) => id));
      const found = action.messages.filter(({ id }) => !known.has(id));
      return found.length > 0 ? { ...state, messages: found.reduce(withMessage, state.messages) } : state;
    }
    case 'truncated':
      return {
        ...state,
        messages: state.messages.filter(message => message.timestamp < action.timestamp),
        tokenCount: 0,
      };
    case 'failed':
      return { ...state, error: action.error };
    case 'error-forgotten':
      return { ...state, error: null };

    case 'message:added': {
      const { message, screenshotBase64 } = action.event;
      const complete = screenshotBase64 ? { ...message, hasScreenshot: true } : message;
      return { ...state, messages: withMessage(state.messages, complete) };
    }
    case 'context:updated':
      return { ...state, tokenCount: action.event.tokenCount };
    case 'session:error':
    case 'session:status-changed':
      return state;
  }
}
