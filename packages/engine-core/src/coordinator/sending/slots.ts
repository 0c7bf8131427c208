// Places for the children that work side by side, and the one signal by which everybody hears of them.

import type { ChildState } from '../../contracts/coordinator.ts';
import { unlessAborted } from '../../ground/abort.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';

/** Resolves with the next change of any child, and when the turn is over. */
export async function nextChildChange({ signal, childWork }: CoordinatorTurn): Promise<void> {
  await unlessAborted(signal, () => childWork.nextChange).then(undefined, () => {});
}

/** Only those that run: whoever waits for a free place is not counted. */
export function countRunningBackground(turn: CoordinatorTurn): number {
  let count = 0;
  for (const { background, status } of turn.childStates.values()) {
    if (background && status === 'running') count += 1;
  }
  return count;
}

/** The child runs from then on. Who asked first is served first. False when the turn was over before its time came. */
export async function takeSlot(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  child: ChildState,
): Promise<boolean> {
  const limit = runtime.maxConcurrentChildren;
  const log = (what: string) =>
    runtime.log('info', 'CoordinatorRuntime', `[parallel] ${child.id} ${what}`, {
      running: countRunningBackground(turn),
      limit,
    });
  const isNext = () => [...turn.childStates.values()].find(({ status }) => status === 'pending') === child;
  while (!turn.signal.aborted) {
    // Nothing happens between the look and the taking, so no two children take the same place.
    if (isNext() && countRunningBackground(turn) < limit) {
      child.status = 'running';
      turn.childWork.announceChange();
      log('has a place');
      return true;
    }
    log('waits for a place');
    await nextChildChange(turn);
  }
  return false;
}
