// Several windows of one machine know of the same runs and batches, and each of those runs in one window. Its lock tells that
// it is alive, since the browser takes it from a window that goes away. Whoever takes it by force wants the work to end.
import { pause } from '@zorvanta/engine-core';

const lockOf = (id: string): string => `zorvanta:${id}`;

/** Begins the work as soon as no other window has it. `stop` is called when another one wants it to end. */
export function holdWork(id: string, work: () => Promise<void>, stop: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const hold = () => {
      const done = work();
      done.then(resolve, reject);
      return done.catch(() => {});
    };
    navigator.locks.request(lockOf(id), hold).catch(stop);
  });
}

/** Longer than a window needs to end a run. */
const STOP_PATIENCE_MS = 8000;

/** For the work of another window. Calls `end` when that does not end it, and must not matter any more. */
export async function stopElsewhere(
  id: string,
  isUnderWay: () => boolean,
  end: () => Promise<unknown>,
): Promise<void> {
  await navigator.locks.request(lockOf(id), { steal: true }, async () => {
    const deadline = Date.now() + STOP_PATIENCE_MS;
    while (isUnderWay() && Date.now() < deadline) await pause(100);
    if (isUnderWay()) await end();
  });
}
