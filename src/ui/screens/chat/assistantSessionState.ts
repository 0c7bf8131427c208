// What the chat knows of its session, folded from what the agent announces.
import type { ChatAgentEvents, ErrorRecovery } from '@zorvanta/platform';
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { LiveAction } from '../../parts/transcript/turnModel.ts';
import { sortChatMessages, withMessage } from './chatMessages.ts';
import { friendlyLlmErrorText } from './llmErrorText.ts';

export interface AssistantSessionState {
  session: ChatSession | null;
  /** Sorted. */
  messages: ChatMessage[];
  loading: 'under way' | 'done' | 'failed';
  isRunning: boolean;
  error: string | null;
  errorRecovery: ErrorRecovery | null;
  /** How the last turn ended. */
  endKind: string | null;
  /** Size of the conversation at the latest model call. */
  tokenCount: number;
  /** What the agent does right now. */
  liveAction: LiveAction | null;
}

/** `session` is there when the chat was shown before. */
export function initialSessionState(session: ChatSession | null = null): AssistantSessionState {
  return {
    session,
    messages: [],
    loading: 'under way',
    isRunning: false,
    error: null,
    errorRecovery: null,
    endKind: null,
    tokenCount: session?.lastTokenCount ?? 0,
    liveAction: null,
  };
}

/** The agent's events that change what the chat shows. */
export const FOLDED_EVENTS = [
  'message:added',
  'session:error',
  'session:idle-expired',
  'session:end-kind',
  'context:updated',
  'action:progress',
  'session:status-changed',
] as const satisfies (keyof ChatAgentEvents)[];

export type AgentNews = {
  [Name in (typeof FOLDED_EVENTS)[number]]: { type: Name; event: ChatAgentEvents[Name] };
}[(typeof FOLDED_EVENTS)[number]];

export type AssistantSessionAction =
  | AgentNews
  | { type: 'session-set'; session: ChatSession }
  | { type: 'loading-started' | 'loading-failed' }
  | { type: 'messages-loaded'; messages: ChatMessage[] }
  | { type: 'agent-attached'; isRunning: boolean }
  /** Everything from that time on is gone. */
  | { type: 'truncated'; timestamp: number }
  | { type: 'failed'; error: string }
  /** How the last turn ended no longer matters: the user goes on. */
  | { type: 'end-forgotten' };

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
    case 'agent-attached':
      return { ...state, isRunning: action.isRunning };
    case 'truncated':
      return {
        ...state,
        messages: state.messages.filter(message => message.timestamp < action.timestamp),
        tokenCount: 0,
        liveAction: null,
        endKind: null,
      };
    case 'failed':
      return { ...state, error: action.error, errorRecovery: null };
    case 'end-forgotten':
      return { ...state, error: null, errorRecovery: null, endKind: null };

    case 'message:added': {
      const { message, screenshotBase64 } = action.event;
      const complete = screenshotBase64 ? { ...message, hasScreenshot: true } : message;
      return { ...state, messages: withMessage(state.messages, complete) };
    }
    case 'session:error':
      return {
        ...state,
        error: friendlyLlmErrorText(action.event.error),
        errorRecovery: action.event.recovery ?? null,
      };
    case 'session:idle-expired':
      return {
        ...state,
        error: 'Session paused — send a message to resume.',
        errorRecovery: { kind: 'session-idle-expired' },
      };
    case 'session:end-kind':
      return { ...state, endKind: action.event.endKind };
    case 'context:updated':
      return { ...state, tokenCount: action.event.tokenCount };
    case 'action:progress': {
      const { action: progress, childAgent } = action.event;
      // What a child does stands in the child's own block.
      if (childAgent) return state;
      return { ...state, liveAction: progress.status === 'completed' ? null : progress };
    }
    case 'session:status-changed':
      return action.event.status === 'running'
        ? { ...state, isRunning: true, endKind: null }
        : { ...state, isRunning: false, endKind: action.event.endKind, liveAction: null };
  }
}
