// Which child agent a message belongs to, and what it says about that agent.
import { textOf } from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';

export type AgentStatus = 'running' | 'failed' | 'interrupted' | 'blocked' | 'completed';

/** The child agent that sent the message or that it is about. */
export function childAgentIdOf({ childAgent, actionArgs, sessionId }: ChatMessage): string | undefined {
  return childAgent?.id ?? refIn(actionArgs)?.id ?? sessionId.match(/:(child-\d+)/)?.[1];
}

function refIn(actionArgs: ChatMessage['actionArgs']): { id?: string; label: string } | undefined {
  const { id, label } = (actionArgs?.childAgent ?? {}) as Record<string, unknown>;
  return { id: textOf(id) || undefined, label: textOf(label) };
}

const MAX_LABEL = 60;

/** What to call an agent, by its first message: what it was told to be, where it was sent, or its number. */
export function agentLabel(message: ChatMessage): string {
  const label = message.childAgent?.label ?? refIn(message.actionArgs)?.label;
  const name = label || pathInText(textOf(message.actionArgs?.prompt)) || childAgentIdOf(message) || 'Agent';
  return name.slice(0, MAX_LABEL);
}

function pathInText(text: string): string | undefined {
  const address = text.match(/https?:\/\/[^\s,)]+/)?.[0];
  return address && (URL.parse(address)?.pathname ?? address);
}

const ENDINGS: Partial<Record<string, AgentStatus>> = {
  failed: 'failed',
  error: 'failed',
  timed_out: 'failed',
  interrupted: 'interrupted',
  // The run of a saved plan that was stopped.
  cancelled: 'interrupted',
  running: 'interrupted',
  blocked: 'blocked',
};

/** How an agent ended, by its report. */
export function reportedStatus({ actionArgs }: ChatMessage): AgentStatus {
  // Earlier versions called every agent failed that a closed window had cut off.
  if (actionArgs?.orphanedByAppRestart) return 'interrupted';
  return ENDINGS[textOf(actionArgs?.status)] ?? 'completed';
}
