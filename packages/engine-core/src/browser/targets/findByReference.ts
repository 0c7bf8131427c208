import type { ElementHandle } from 'playwright-core';
import { NAMELESS_REFERENCE } from '../capture/namelessControls.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { elementFromPage } from './pageElements.ts';

const LIMIT_MS = 5000;

/** Models also copy what stands around a reference in the outline. */
const REFERENCE = /\b(?:f\d+)?e\d+\b/;

/** A reference names one thing for as long as its document lives, also when it is drawn anew. Nothing when it is gone. */
export async function findByReference(
  { page, view }: Pick<BrowserSession, 'page' | 'view'>,
  ref: string,
): Promise<ElementHandle | undefined> {
  const [known] = REFERENCE.exec(ref) ?? NAMELESS_REFERENCE.exec(ref) ?? [];
  if (!known) return undefined;
  const name = view.outlines.ownReference(known);
  const [, id] = NAMELESS_REFERENCE.exec(name) ?? [];
  if (id) return elementFromPage(page, 'namelessControl', Number(id));
  try {
    return (await withLimit('find a reference', LIMIT_MS, page.$(`aria-ref=${name}`))) ?? undefined;
  } catch (error) {
    // The driver's way to say that the frame of the reference is gone.
    if (error instanceof Error && error.message.includes('Invalid frame')) return undefined;
    throw error;
  }
}
