import { within } from '@zorvanta/engine-core';

export const OUT_OF_REACH = 'The web service could not be reached. Check your connection, then try again.';

/** Agents and screens wait no longer for what may lie on this machine as well. */
const READING_PATIENCE_MS = 10_000;
/** A run reads a dozen things before it starts. One long wait is enough to know that nobody answers. */
const SILENCE_PATIENCE_MS = 1000;

/** Clients whose service took a request and has not answered any since. */
const silent = new WeakSet<object>();

/** Fails when no answer comes in time. One that comes later ends the silence. */
export async function readInTime<T>(apiClient: object, reading: Promise<T>): Promise<T> {
  const answering = reading.finally(() => silent.delete(apiClient)).then(value => ({ value }));
  const patience = silent.has(apiClient) ? SILENCE_PATIENCE_MS : READING_PATIENCE_MS;
  const answer = await within(patience, answering);
  if (answer) return answer.value;
  silent.add(apiClient);
  // Nobody hears of its end.
  answering.catch(() => {});
  throw new Error(OUT_OF_REACH);
}
