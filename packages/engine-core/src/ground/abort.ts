/** The work's outcome, or an "AbortError" at once when the signal comes, whatever the work itself goes on doing. */
export function unlessAborted<T>(
  signal: AbortSignal | undefined,
  work: () => PromiseLike<T>,
): PromiseLike<T> {
  if (!signal) return work();
  return new Promise((resolve, reject) => {
    const abort = () => reject(new DOMException('The work was aborted', 'AbortError'));
    if (signal.aborted) return abort();
    signal.addEventListener('abort', abort, { once: true });
    work()
      .then(resolve, reject)
      .then(() => signal.removeEventListener('abort', abort));
  });
}

/** Waits, unless the signal ends the wait with an "AbortError". */
export async function pause(milliseconds: number, signal?: AbortSignal): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = () =>
    new Promise<void>(resolve => {
      timer = setTimeout(resolve, milliseconds);
    });
  try {
    await unlessAborted(signal, wait);
  } finally {
    clearTimeout(timer);
  }
}

/** The work's outcome, or nothing when it takes longer. It goes on then, and nobody hears of its end. */
export async function within<T>(milliseconds: number, work: PromiseLike<T>): Promise<T | undefined> {
  const timer = new AbortController();
  const limit = pause(milliseconds, timer.signal).then(() => undefined);
  try {
    return await Promise.race([work, limit]);
  } finally {
    timer.abort();
  }
}
