/**
 * A test lacks what only its user can provide: the phone that it ran on, a key for a letter, an account. That says nothing of the
 * app, so there is no verdict. The message tells the user what to do.
 */
export class UntestableError extends Error {
  override readonly name = 'UntestableError';
}
