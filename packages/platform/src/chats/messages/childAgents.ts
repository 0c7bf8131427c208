// Which child agent a message belongs to, and what it says about that agent.
import { type ChildStatus, textOf } from '@zorvanta/engine-core';
import type { ChatMessage, TestPlanRunStatus } from '@zorvanta/shared-types';

/** "flawed": it has done its work, and the app has not. */
export type AgentStatus = 'running' | 'failed' | 'interrupted' | 'blocked' | 'flawed' | 'completed';

/** The child agent that sent the message or that it is about. In the record of a run its agent is the only one. */
export function childAgentIdOf({
  childAgent,
  actionArgs,
  sessionId,
  runId,
}: ChatMessage): string | undefined {
  const ofSession = runId ? undefined : sessionId.match(/:(child-\d+)/)?.[1];
  return childAgent?.id ?? refIn(actionArgs)?.id ?? ofSession;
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

/** Of agents, and of the runs of saved plans. */
const ENDINGS: Readonly<Record<Exclude<ChildStatus, 'pending'> | TestPlanRunStatus, AgentStatus>> = {
  completed: 'completed',
  passed: 'completed',
  failed: 'failed',
  error: 'failed',
  timed_out: 'failed',
  interrupted: 'interrupted',
  cancelled: 'interrupted',
  running: 'interrupted',
  blocked: 'blocked',
};

/** How an agent ended, by its report. */
export function reportedStatus({ actionArgs }: ChatMessage): AgentStatus {
  // Earlier versions called every agent failed that a closed window had cut off.
  if (actionArgs?.orphanedByAppRestart) return 'interrupted';
  const ending = ENDINGS[textOf(actionArgs?.status) as keyof typeof ENDINGS] ?? 'completed';
  return ending === 'completed' && Number(actionArgs?.issues_found) > 0 ? 'flawed' : ending;
}
