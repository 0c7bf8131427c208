import { pause } from '@zorvanta/engine-core';
import type { ChatMessage, TestPlanV2Run } from '@zorvanta/shared-types';

const RUN_IDLE_GRACE_MS = 15_000;
const RUN_RECONCILE_BUDGET_MS = 120_000;
const RUN_RECONCILE_POLL_MS = 3000;
/** No timer is so late in a computer that is awake. */
const LATE_MS = 10_000;

/** After its verdict an agent still puts its things away, and stores what it has written. */
export const TIDYING_MS = 15_000;

/** A browser sends a request once more when its connection breaks before the answer. Not every engine notices. */
const BEGUN_TWICE =
  'The connection broke for a moment, and the engine began the run twice. Nothing was judged. Please run it again.';

export const hasRunEnded = ({ status }: Pick<TestPlanV2Run, 'status'>): boolean => status !== 'running';

/** "left": nobody waits for it any more. `isLost`: the engine does not know of it any more. */
export type WorkEnd<End> = { end: End } | { failure: string; isLost: boolean } | 'left';

interface AwaitedWork<End> {
  /** The event that tells of the end. */
  endEvent: string;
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
  #isConnected = true;
  /** Whoever reads the record sees by it whether anybody still waits for the answer. */
  #readings = 0;
  /** What the runs at work have begun with, by their places in a batch. */
  readonly #openings = new Map<number | undefined, string>();
  /** What happens when there is no news. */
  #waitForNews = () => {};

  constructor(work: AwaitedWork<End>) {
    this.#work = work;
  }

  /** The engine does something that belongs to a run. */
  noteWork(): void {
    this.#isResting = false;
    const { stallLimitMs } = this.#work;
    const seconds = Math.floor(stallLimitMs / 1000);
    const failure = `Run stalled after ${seconds}s without engine events or run_complete`;
    const wait = () => {
      if (stallLimitMs === 0) return;
      const due = Date.now() + stallLimitMs;
      this.#timer = setTimeout(() => {
        // While the computer slept, nobody could hear the engine.
        if (Date.now() > due + LATE_MS) wait();
        else void this.#reconcile(failure, 0);
      }, stallLimitMs);
    };
    this.#await(wait);
  }

  /** Two runs at once in the place of one disturb each other, and no verdict of theirs would hold. */
  noteRun(type: string, payload: Record<string, unknown>): void {
    const { planSeq, message } = payload as { planSeq?: number; message?: ChatMessage };
    if (type === 'run:completed') this.#openings.delete(planSeq);
    if (message?.actionName !== 'run_test_plan') return;
    const other = this.#openings.get(planSeq);
    this.#openings.set(planSeq, message.id);
    if (other && other !== message.id) this.settle({ failure: BEGUN_TWICE, isLost: false });
  }

  /** It rests, and may have more to say. Only the first reason counts. */
  noteRest(failure = `Session went idle before ${this.#work.endEvent}`): void {
    if (this.#isResting) return;
    this.#isResting = true;
    this.#await(() => {
      this.#timer = setTimeout(() => this.#reconcile(failure, RUN_RECONCILE_BUDGET_MS), RUN_IDLE_GRACE_MS);
    });
  }

  /** The engine does not know of it any more. */
  noteLoss(failure: string): void {
    this.#isResting = true;
    this.#isConnected = true;
    this.#await(() => void this.#reconcile(failure, 0, true));
  }

  /** While nobody hears the engine, its silence says nothing. */
  noteConnection(isThere: boolean): void {
    if (isThere === this.#isConnected) return;
    this.#isConnected = isThere;
    this.#await(this.#waitForNews);
  }

  settle(end: WorkEnd<End>): void {
    this.#isResting = true;
    this.#await(() => {});
    this.#ended.resolve(end);
  }

  #await(waitForNews: () => void): void {
    this.#callOff();
    this.#waitForNews = waitForNews;
    if (this.#isConnected) waitForNews();
  }

  /** Nothing that was begun before counts any more. */
  #callOff(): void {
    clearTimeout(this.#timer);
    this.#readings++;
  }

  async #reconcile(failure: string, budgetMs: number, isLost = false): Promise<void> {
    const reading = ++this.#readings;
    const asked = Date.now();
    for (;;) {
      let isRead = true;
      const end = await this.#work.readEnd().catch(() => {
        isRead = false;
        return undefined;
      });
      if (reading !== this.#readings) return;
      if (end) return this.settle({ end });
      // One that cannot be read may tell of an end all the same.
      const patience = isRead ? budgetMs : RUN_RECONCILE_BUDGET_MS;
      if (Date.now() - asked >= patience) return this.settle({ failure, isLost });
      await pause(RUN_RECONCILE_POLL_MS);
      if (reading !== this.#readings) return;
    }
  }
}
