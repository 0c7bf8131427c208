import type { AgentSessionEvents, StopReason, TypedEmitter } from '@zorvanta/engine-core';
import type { AttachmentMeta, ChatSession } from '@zorvanta/shared-types';

/** How the user can go on after an error. */
export type ErrorRecovery =
  { kind: 'engine-disconnected-mid-run'; lastUserPrompt: string | null } | { kind: 'session-idle-expired' };

/** An agent that runs elsewhere can be lost on the way; the others never announce that. */
export interface ChatAgentEvents extends Omit<AgentSessionEvents, 'session:error'> {
  'session:error': AgentSessionEvents['session:error'] & { recovery?: ErrorRecovery };
  'session:idle-expired': { sessionId: string };
  'session:end-kind': { sessionId: string; endKind: string };
}

/** The agent's events that the chat's screen follows. */
export const HEARD_EVENTS = [
  'message:added',
  'session:error',
  'context:updated',
  'session:status-changed',
] as const satisfies (keyof ChatAgentEvents)[];

export type AgentNews = {
  [Name in (typeof HEARD_EVENTS)[number]]: { type: Name; event: ChatAgentEvents[Name] };
}[(typeof HEARD_EVENTS)[number]];

/** The lead agent of one chat, as its screen sees it. What goes wrong arrives as the event "session:error". */
export interface ChatAgent extends Pick<TypedEmitter<ChatAgentEvents>, 'on' | 'off'> {
  readonly isRunning: boolean;
  sendMessage(
    session: ChatSession,
    text: string,
    attachments?: AttachmentMeta[],
    smartActionEntryId?: string,
  ): Promise<void>;
  /** For an agent that may have taken messages of which this page has not heard: resolves when it has. */
  readonly attached?: Promise<void>;
  /** The first look around in a new project. */
  startBootstrap?(session: ChatSession): Promise<void>;
  stop(reason?: StopReason): Promise<void>;
  /** The address that the user wants agents to sign up with. */
  setUserProvidedTestEmail?(email: string): Promise<void>;
  /** Runs a script in the page that the agent looks at, where its browser is not this machine's. */
  evaluate?(expression: string): Promise<unknown>;
  /** Makes the agent forget what was said from that time on. */
  truncateBeforeResubmit(session: ChatSession, messageTimestamp: number): Promise<void>;
}
