// Runs are judged by hundreds of pages, and people attach long files. The window has to draw and take clicks meanwhile.
import { pause } from './abort.ts';

const LONGEST_WORK_MS = 20;

let since = 0;

/** Between two pieces of work. Waits only when the last ones have taken long. */
export async function breathe(): Promise<void> {
  if (performance.now() - since < LONGEST_WORK_MS) return;
  await pause(0);
  since = performance.now();
}
