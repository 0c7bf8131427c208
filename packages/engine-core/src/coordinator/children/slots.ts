// Places for the children that work side by side, and the one signal by which everybody hears of them.
import { unlessAborted } from '../../abort.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import type { ChildState, CoordinatorTurn } from '../turn.ts';

/** The children of one turn, for whoever waits for them. */
export class ChildWork {
  #nextChange = Promise.withResolvers<void>();
  readonly #underWay = new Set<Promise<unknown>>();
  #lastInSharedBrowser: Promise<unknown> = Promise.resolve();

  /** Only for those who have looked at the state first: what was before is not told again. */
  get nextChange(): Promise<void> {
    return this.#nextChange.promise;
  }

  announceChange(): void {
    const { resolve } = this.#nextChange;
    this.#nextChange = Promise.withResolvers();
    resolve();
  }

  /** `life` lasts from the request for a child until its end is stored. */
  async track<T>(life: Promise<T>): Promise<T> {
    this.#underWay.add(life);
    try {
      return await life;
    } finally {
      this.#underWay.delete(life);
    }
  }

  /** Two children at once in one browser would get in each other's way. */
  inSharedBrowser<T>(work: () => Promise<T>): Promise<T> {
    const outcome = this.#lastInSharedBrowser.then(work);
    this.#lastInSharedBrowser = outcome.catch(() => {});
    return outcome;
  }

  async allEnded(): Promise<void> {
    while (this.#underWay.size > 0) await Promise.allSettled(this.#underWay);
  }
}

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
  runtime: CoordinatorRuntime,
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
