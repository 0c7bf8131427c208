import type { ChatMessage } from '@zorvanta/shared-types';
import type { LeadAgent } from '../lead.ts';

/** How long a turn took to get that far. */
export function logLatency(
  { sessionId, baseDeps, turn }: Pick<LeadAgent, 'sessionId' | 'baseDeps' | 'turn'>,
  msg: string,
  details: object = {},
): void {
  const ts = Date.now();
  const { startedAt } = turn;
  const data = { startedAt, sinceRequestMs: ts - startedAt, ...details };
  baseDeps.sink.emit({ kind: 'log', ts, sessionId, level: 'info', source: 'TurnLatencyEngine', msg, data });
}

/** The first thing that a turn shows is what its user waits for. */
export function noteMessage(runtime: LeadAgent, message: ChatMessage): void {
  const { turn } = runtime;
  if (message.role === 'user' || turn.isOver) return;
  const { role, actionName } = message;
  if (!turn.hasAnswered)
    logLatency(runtime, 'first_visible_result_emitted', { lane: turn.lane, role, actionName });
  turn.hasAnswered = true;
  if (!message.childAgent && role === 'model') turn.lastWord = message;
}
