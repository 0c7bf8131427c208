// Where a team shares a project, one run or batch may use it at a time, and the web service says whose turn it is.
import { within } from '@zorvanta/engine-core';
import { isProjectRunInProgressError } from '@zorvanta/shared-types';
import type { RequestError } from '../bridge/webClient.ts';
import { endLostHolder } from './lostWork.ts';

const PATIENCE_MS = 8000;

/**
 * Stores the first record of a run or batch. Fails, in words for the user, when somebody else uses the project. Whatever else
 * goes wrong keeps nobody from working.
 */
export async function admit(
  store: (signal: AbortSignal) => Promise<void>,
  isOwn: (holderId: string) => boolean,
): Promise<'stored' | 'refused' | 'unanswered'> {
  for (let ended = ''; ; ) {
    const waiting = new AbortController();
    try {
      const storing = store(waiting.signal).then(() => 'stored' as const);
      return (await within(PATIENCE_MS, storing)) ?? 'unanswered';
    } catch (error) {
      const { code: reason, data: body, status = 500 } = error as Partial<RequestError>;
      const refusal = isProjectRunInProgressError({ reason, body });
      if (!refusal || isOwn(refusal.holderRunId)) return status < 500 ? 'refused' : 'unanswered';
      if (refusal.holderRunId === ended || !(await endLostHolder(refusal))) throw refusal;
      ended = refusal.holderRunId;
    } finally {
      waiting.abort();
    }
  }
}
