import { after } from '../changes/time.ts';
import { latestPress } from '../clicking/pressGuard.ts';

let latestDrag: DragEvent | undefined;

/** Where files are to be dropped that no input takes. */
export function areaForFiles(): Element | null {
  latestDrag = undefined;
  const note = (event: DragEvent) => {
    latestDrag = event;
  };
  addEventListener('dragover', note, { capture: true, once: true });
  return latestPress()?.control ?? null;
}

/** Pages say so of every place that takes what is held over it. */
export async function takesFiles(): Promise<boolean> {
  await after(0);
  return latestDrag?.defaultPrevented === true;
}
