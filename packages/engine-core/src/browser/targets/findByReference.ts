import type { ElementHandle, Page } from 'playwright-core';
import { NAMELESS_REFERENCE } from '../capture/namelessControls.ts';
import { withLimit } from '../limits.ts';
import { elementFromPage } from './pageElements.ts';

const LIMIT_MS = 5000;

/** Models also copy what stands around a reference in the outline. */
const REFERENCE = /\b(?:f\d+)?e\d+\b/;

/** A reference names one element for as long as its document lives. Nothing when it is gone. */
export async function findByReference(page: Page, ref: string): Promise<ElementHandle | undefined> {
  const [name] = REFERENCE.exec(ref) ?? [];
  const [, id] = name ? [] : (NAMELESS_REFERENCE.exec(ref) ?? []);
  if (id) return elementFromPage(page, 'namelessControl', Number(id));
  if (!name) return undefined;
  try {
    return (await withLimit('find a reference', LIMIT_MS, page.$(`aria-ref=${name}`))) ?? undefined;
  } catch (error) {
    // The driver's way to say that the frame of the reference is gone.
    if (error instanceof Error && error.message.includes('Invalid frame')) return undefined;
    throw error;
  }
}
