// The two records between which the diagnostics find all others of a turn.
import type { ChatSession, ProjectMemoryItem } from '@zorvanta/shared-types';
import type { BaseDeps, TesterDeps } from '../contracts/runtime.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import type { SessionEndSinkEvent } from '../contracts/sink.ts';
import { buildSessionMeta } from '../sinks/sinkEvents.ts';
import { llmSourceMeta, type MeteringHost } from './metering.ts';
import type { RunState } from './runState.ts';

export interface SessionStartHost {
  readonly sessionId: string;
  readonly baseDeps: MeteringHost['baseDeps'] & Pick<TesterDeps, 'sessionMetaExtras'>;
}

/**
 * Later keys win in the metadata: what `llmSourceMeta` gives overrides `buildSessionMeta`, and the
 * two lists at the end override both. Memory items are cut down to their texts and credentials to
 * their names, so no other field of a credential enters the record through that list.
 */
export function emitSessionStart(
  runtime: SessionStartHost,
  session: ChatSession,
  known: { memoryItems: readonly ProjectMemoryItem[]; credentials: readonly CredentialSummary[] },
): void {
  const { sessionId, baseDeps } = runtime;
  baseDeps.sink.emit({
    kind: 'session_start',
    ts: Date.now(),
    sessionId,
    sessionMeta: {
      ...buildSessionMeta(session, baseDeps.sessionMetaExtras),
      ...llmSourceMeta(runtime),
      memoryItems: known.memoryItems.map(({ text }) => text),
      credentialNames: known.credentials.map(({ name }) => name),
    },
  });
}

export interface SessionEndHost {
  readonly sessionId: string;
  readonly baseDeps: Pick<BaseDeps, 'sink'>;
  readonly runState: Pick<RunState, 'getLastEndKind'>;
}

/** Comes after `endRun`, which settles how the turn ended. */
export function emitSessionEnd({ sessionId, baseDeps, runState }: SessionEndHost): void {
  // Read once, so that the status and the end kind in one record cannot disagree.
  const endKind = runState.getLastEndKind();
  baseDeps.sink.emit({ kind: 'session_end', ts: Date.now(), sessionId, status: statusOf(endKind), endKind });
}

/**
 * Folds the finer end kinds into three statuses: 'user_stopped' gives 'cancelled', 'error' stays
 * 'error', and whatever else comes, also a kind that is added later, counts as 'completed'.
 */
function statusOf(endKind: SessionEndSinkEvent['endKind']): SessionEndSinkEvent['status'] {
  if (endKind === 'user_stopped') return 'cancelled';
  return endKind === 'error' ? 'error' : 'completed';
}
