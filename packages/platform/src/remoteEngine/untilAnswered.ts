import { pause } from '@zorvanta/engine-core';

const LONGEST_PAUSE_MS = 30_000;

/** These may pass: somebody is too busy, or cannot tell at the moment who asks. */
const isUndecided = (status = 500): boolean => status >= 500 || [401, 408, 429].includes(status);

/** For what has to reach the other side, however long that is away: else work would go on there that nobody sees. */
export async function untilAnswered(ask: () => Promise<{ status: number }>): Promise<void> {
  for (let wait = 500; ; wait = Math.min(wait * 2, LONGEST_PAUSE_MS)) {
    const { status } = await ask().catch((failure: { status?: number }) => failure);
    if (!isUndecided(status)) return;
    await pause(wait);
  }
}
