/**
 * Joins calls that ask for the same name while work on it is under way. The first call begins it,
 * later ones wait for the same promise, and a signal that aborts lowers the count that decides
 * whether the work goes on.
 */
interface RunningWork<Result> {
  result: Promise<Result>;
  waiting: number;
  end: AbortController;
}

/** What several callers want at the same time is done once. It is given up when none of them waits any more. */
export class SharedWork<Result> {
  readonly #running = new Map<string, RunningWork<Result>>();

  async run(
    name: string,
    work: (signal: AbortSignal) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    signal?.throwIfAborted();
    const running = this.#running.get(name) ?? this.#begin(name, work);
    running.waiting++;
    const leave = () => {
      if (--running.waiting === 0) running.end.abort(signal?.reason);
    };
    signal?.addEventListener('abort', leave, { once: true });
    try {
      return await running.result;
    } finally {
      signal?.removeEventListener('abort', leave);
    }
  }

  #begin(name: string, work: (signal: AbortSignal) => Promise<Result>): RunningWork<Result> {
    const end = new AbortController();
    const running = { result: work(end.signal), waiting: 0, end };
    const forget = () => {
      // Aborted work is forgotten before it settles, so by then the name may stand for newer work,
      // which must stay.
      if (this.#running.get(name) === running) this.#running.delete(name);
    };
    running.result.then(forget, forget);
    end.signal.addEventListener('abort', forget);
    this.#running.set(name, running);
    return running;
  }
}
