import type { ElementHandle, Frame, Page } from 'playwright-core';
import type { PageTools } from '../../inPage/index.ts';
import { withLimit } from '../limits.ts';

/** Tools that answer with an element of the page instead of data. */
type ElementGiver = 'namedElement' | 'aimedElement' | 'namelessControl' | 'listedOption' | 'areaForFiles';

const ANSWER_LIMIT_MS = 5000;

type PageWithTools = { zorvantaPageTools?: Record<string, (which: number | string) => unknown> };

// Runs in the page.
const callGiver = ({ giver, which }: { giver: string; which: number | string }) =>
  (globalThis as PageWithTools).zorvantaPageTools?.[giver]?.(which);

/** Fetches an element that a tool has found before. Nothing when the document has changed since. */
export async function elementFromPage(
  frame: Page | Frame,
  giver: ElementGiver & keyof PageTools,
  which: number | string = 0,
): Promise<ElementHandle | undefined> {
  const handle = frame.evaluateHandle(callGiver, { giver, which });
  return (await withLimit(`page tool ${giver}`, ANSWER_LIMIT_MS, handle)).asElement() ?? undefined;
}
