// Where a team shares a project, one run or batch may use it at a time, and the web service says whose turn it is.
import { within } from '@zorvanta/engine-core';
import { isProjectRunInProgressError } from '@zorvanta/shared-types';
import type { RequestError } from '../bridge/webClient.ts';

const PATIENCE_MS = 8000;

/**
 * What becomes of the first record of a run or batch, which is on its way to the service. Fails, in words for the user, when
 * somebody else uses the project. Whatever else goes wrong keeps nobody from working.
 */
export async function admit(
  storing: Promise<void>,
  isOwn: (holderId: string) => boolean,
): Promise<'stored' | 'refused' | 'unanswered'> {
  try {
    return (
      (await within(
        PATIENCE_MS,
        storing.then(() => 'stored' as const),
      )) ?? 'unanswered'
    );
  } catch (error) {
    const { code: reason, data: body, status = 500 } = error as Partial<RequestError>;
    const refusal = isProjectRunInProgressError({ reason, body });
    if (refusal && !isOwn(refusal.holderRunId)) throw refusal;
    return status < 500 ? 'refused' : 'unanswered';
  }
}
