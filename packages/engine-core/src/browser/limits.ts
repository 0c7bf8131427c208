/** A wait that ended without an answer. The text has the form that readers of time-outs know. */
export class TimeLimitError extends Error {
  override name = 'TimeLimitError';
  constructor(what: string, milliseconds: number) {
    super(`${what}: Timeout ${milliseconds}ms exceeded`);
  }
}

/** Pages can block their own thread for ever, so nothing that asks one waits without a limit. */
export async function withLimit<T>(what: string, milliseconds: number, work: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new TimeLimitError(what, milliseconds)), milliseconds);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearTimeout(timer);
  }
}

/** Stops waiting for the work as soon as the signal says so, and throws the signal's reason. */
export async function untilAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  if (signal.aborted) {
    work.catch(() => {}); // Nobody wants to know any more.
    throw signal.reason;
  }
  let stop = () => {};
  const end = new Promise<never>((_, reject) => {
    stop = () => reject(signal.reason);
    signal.addEventListener('abort', stop);
  });
  try {
    return await Promise.race([work, end]);
  } finally {
    signal.removeEventListener('abort', stop);
  }
}
