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
export function pause(milliseconds: number, signal?: AbortSignal): PromiseLike<void> {
  return unlessAborted(signal, () => new Promise(resolve => setTimeout(resolve, milliseconds)));
}
