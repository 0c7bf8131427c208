import type { ElementHandle, Frame, Page } from 'playwright-core';
import type { PageTools } from '../../inPage/index.ts';
import { withLimit } from '../limits.ts';

/** Tools that answer with an element of the page instead of data. */
type ElementGiver = 'namedElement' | 'aimedElement' | 'namelessControl';

const ANSWER_LIMIT_MS = 5000;

type PageWithTools = { zorvantaPageTools?: Record<string, (index: number) => unknown> };

// Runs in the page.
const callGiver = ({ giver, index }: { giver: string; index: number }) =>
  (globalThis as PageWithTools).zorvantaPageTools?.[giver]?.(index);

/** Fetches an element that a tool has found before. Nothing when the document has changed since. */
export async function elementFromPage(
  frame: Page | Frame,
  giver: ElementGiver & keyof PageTools,
  index = 0,
): Promise<ElementHandle | undefined> {
  const handle = frame.evaluateHandle(callGiver, { giver, index });
  return (await withLimit(`page tool ${giver}`, ANSWER_LIMIT_MS, handle)).asElement() ?? undefined;
}
