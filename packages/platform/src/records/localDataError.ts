/**
 * `full`: no space left. `blocked`: another window holds the data. `damaged`: something stored cannot be read.
 * `restored`: everything was damaged and has come back from its copy. `lost`: it has not.
 */
export type LocalDataProblem = 'full' | 'blocked' | 'damaged' | 'restored' | 'lost' | 'failed';

/** Its message is written for the user and says what became of the data. */
export class LocalDataError extends Error {
  override readonly name = 'LocalDataError';
  readonly problem: LocalDataProblem;

  constructor(problem: LocalDataProblem, message: string, cause?: unknown) {
    super(message, { cause });
    this.problem = problem;
  }
}

const listeners = new Set<(problem: LocalDataError) => void>();

/**
 * Tells of everything that goes wrong with stored data, also where the caller goes on without it: an agent keeps
 * working when its messages cannot be saved, but the user has to know. Returns a function that removes the listener.
 */
export function onLocalDataProblem(listener: (problem: LocalDataError) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function reportLocalDataProblem(problem: LocalDataError): void {
  console.warn('[db]', problem.message, problem.cause ?? '');
  for (const listener of listeners) listener(problem);
}

/** Puts a failure of the database into words. Other errors are returned as they are. */
export function inWords(error: unknown, mode: IDBTransactionMode): unknown {
  if (!(error instanceof DOMException)) return error;
  if (error.name === 'QuotaExceededError') {
    const message =
      'There is no storage space left, so the last change was not saved. ' +
      'Everything saved before is still there. Free some disk space, then try again.';
    return new LocalDataError('full', message, error);
  }
  const reason = error.message || error.name;
  const message =
    mode === 'readonly'
      ? `Stored data could not be read. (${reason})`
      : `The last change could not be saved. Everything saved before is still there. (${reason})`;
  return new LocalDataError('failed', message, error);
}
