import type { ElementHandle } from 'playwright-core';
import { numberOfNameless, referenceIn } from '../capture/references.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { elementFromPage } from './pageElements.ts';

const LIMIT_MS = 5000;

/** A reference names one thing for as long as its document lives, also when it is drawn anew. Nothing when it is gone. */
export async function findByReference(
  { page, view }: Pick<BrowserSession, 'page' | 'view'>,
  ref: string,
): Promise<ElementHandle | undefined> {
  const known = referenceIn(ref);
  const name = known && view.outlines.ownReference(known, page);
  if (!name) return undefined;
  const number = numberOfNameless(name);
  if (number !== undefined) {
    // Every document counts them from one.
    const isRead = (await askPage(page, 'documentId')) === view.outlines.documentId;
    return isRead ? elementFromPage(page, 'namelessControl', number) : undefined;
  }
  try {
    return (await withLimit('find a reference', LIMIT_MS, page.$(`aria-ref=${name}`))) ?? undefined;
  } catch (error) {
    // The driver's way to say that the frame of the reference is gone.
    if (error instanceof Error && error.message.includes('Invalid frame')) return undefined;
    throw error;
  }
}
