// An agent at work, until it is done, its time is up or its turn is over.

import type { StopReason } from '../../../contracts/runtime.ts';
import { unlessAborted, within } from '../../../ground/abort.ts';
import { afterWorkOf } from '../../../ground/standstill.ts';
import type { LeadAgent } from '../../lead.ts';
import type { CoordinatorTurn } from '../../turn.ts';

/**
 * Whoever hangs longer after a stop is left behind. A turn has five seconds to end, and until then what its children found
 * has to be stored, too.
 */
const STOP_PATIENCE_MS = 3000;

export type RunEnd = 'done' | 'timed_out' | 'stopped';

/** Throws what the work throws by itself. */
export async function runAgent(
  runtime: LeadAgent,
  { signal }: CoordinatorTurn,
  agent: { stop(reason?: StopReason): Promise<void> },
  work: () => Promise<void>,
  timeLimitMs?: number,
): Promise<RunEnd> {
  const limit = new AbortController();
  const callOff = timeLimitMs === undefined ? undefined : afterWorkOf(timeLimitMs, () => limit.abort());
  const either = AbortSignal.any([signal, limit.signal]);
  const running = either.aborted ? Promise.resolve() : work();
  try {
    await unlessAborted(either, () => running);
    return 'done';
  } catch (error) {
    if (!either.aborted) throw error;
    const reason = signal.aborted ? runtime.runState.getStopReason() : 'error';
    await within(STOP_PATIENCE_MS, Promise.allSettled([running, agent.stop(reason)]));
    return signal.aborted ? 'stopped' : 'timed_out';
  } finally {
    callOff?.();
  }
}
