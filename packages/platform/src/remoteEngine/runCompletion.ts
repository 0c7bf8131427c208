import { pause } from '@zorvanta/engine-core';
import type { TestPlanV2Run } from '@zorvanta/shared-types';

const RUN_IDLE_GRACE_MS = 15_000;
const RUN_RECONCILE_BUDGET_MS = 120_000;
const RUN_RECONCILE_POLL_MS = 3000;

/** After its verdict an agent still puts its things away, and stores what it has written. */
export const TIDYING_MS = 15_000;

export const hasRunEnded = ({ status }: Pick<TestPlanV2Run, 'status'>): boolean => status !== 'running';

/** "left": nobody waits for it any more. */
export type WorkEnd<End> = { end: End } | { failure: string } | 'left';

interface AwaitedWork<End> {
  /** Without events for so long it has stalled. 0 waits for ever. */
  stallLimitMs: number;
  /** Looks into the record of this very work, and gives nothing before that tells an end. */
  readEnd(): Promise<End | undefined>;
}

/** Waits for the end of a run or a batch, whatever becomes of the events that tell of it: its record has the last word. */
export class RunCompletion<End> {
  readonly #work: AwaitedWork<End>;
  readonly #ended = Promise.withResolvers<WorkEnd<End>>();
  readonly ended = this.#ended.promise;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isResting = false;
  /** Whoever reads the record sees by it whether anybody still waits for the answer. */
  #readings = 0;

  constructor(work: AwaitedWork<End>) {
    this.#work = work;
  }

  /** The engine does something that belongs to a run. */
  noteWork(): void {
    this.#await();
    this.#isResting = false;
    const { stallLimitMs } = this.#work;
    if (stallLimitMs === 0) return;
    const seconds = Math.floor(stallLimitMs / 1000);
    const failure = `Run stalled after ${seconds}s without engine events or run_complete`;
    this.#timer = setTimeout(() => this.#reconcile(failure, 0), stallLimitMs);
  }

  /** It rests, and may have more to say. Only the first reason counts. */
  noteRest(failure: string): void {
    if (this.#isResting) return;
    this.#await();
    this.#isResting = true;
    this.#timer = setTimeout(() => this.#reconcile(failure), RUN_IDLE_GRACE_MS);
  }

  /** It will say no more. Where it may still be at work, its record can change. */
  noteLoss(failure: string, mayBeAtWork: boolean): void {
    this.#await();
    this.#isResting = true;
    void this.#reconcile(failure, mayBeAtWork ? RUN_RECONCILE_BUDGET_MS : 0);
  }

  settle(end: WorkEnd<End>): void {
    this.#await();
    this.#isResting = true;
    this.#ended.resolve(end);
  }

  /** Nothing that was begun before counts any more. */
  #await(): void {
    clearTimeout(this.#timer);
    this.#readings++;
  }

  async #reconcile(failure: string, budgetMs = RUN_RECONCILE_BUDGET_MS): Promise<void> {
    const reading = ++this.#readings;
    const deadline = Date.now() + budgetMs;
    for (;;) {
      const end = await this.#work.readEnd().catch(() => undefined);
      if (reading !== this.#readings) return;
      if (end) return this.settle({ end });
      if (Date.now() >= deadline) return this.settle({ failure });
      await pause(RUN_RECONCILE_POLL_MS);
      if (reading !== this.#readings) return;
    }
  }
}
