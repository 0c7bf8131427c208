import { within } from '@zorvanta/engine-core';

export const OUT_OF_REACH = 'The web service could not be reached. Check your connection, then try again.';

/** Agents and screens wait no longer for what may lie on this machine as well. */
const READING_PATIENCE_MS = 10_000;
/** A run reads a dozen things before it starts. One long wait is enough to know that nobody answers. */
const SILENCE_PATIENCE_MS = 1000;

/** After a night the service gets its time again. */
const SILENCE_COUNTS_MS = 60_000;

/** When somebody last waited in vain, by clients whose service has not answered since. */
const silentAt = new WeakMap<object, number>();

/** Fails when no answer comes in time. One that comes later ends the silence; a request that is given up does not. */
export async function readInTime<T>(apiClient: object, reading: Promise<T>): Promise<T> {
  const answering = reading.then(value => {
    silentAt.delete(apiClient);
    return { value };
  });
  const isSilent = Date.now() - (silentAt.get(apiClient) ?? 0) < SILENCE_COUNTS_MS;
  const answer = await within(isSilent ? SILENCE_PATIENCE_MS : READING_PATIENCE_MS, answering);
  if (answer) return answer.value;
  silentAt.set(apiClient, Date.now());
  // Nobody hears of its end.
  answering.catch(() => {});
  throw new Error(OUT_OF_REACH);
}
