import { setTimeout as pause } from 'node:timers/promises';
import type { Frame, Page } from 'playwright-core';
import type { Glances } from './glances.ts';
import { addNamelessControls } from './namelessControls.ts';
import { childrenOf, type OutlineNode } from './outline.ts';
import { makeReadable } from './readableTexts.ts';
import { addShownStates } from './shownStates.ts';

const LIMIT_MS = 5000;
/**
 * The driver waits for a silent frame until its time is up, and only then leaves it out. The first time the frame may
 * just be slow, and an outline without it would pass for the whole page; after that nobody waits for it.
 */
const FIRST_PATIENCE_MS = 2000;
const PATIENCE_MS = 250;
const LONGER_PATIENCE_MS = 1000;
const RETRY_PAUSE_MS = 50;

/** They did not answer during a whole capture. */
const deadFrames = new WeakSet<Frame>();

/** Nothing when the page gives no outline in time. Throws when it has crashed or is closed. */
export async function readOutline(page: Page, glances: Glances): Promise<OutlineNode[] | undefined> {
  const end = performance.now() + LIMIT_MS;
  let patience = PATIENCE_MS;
  let outline: OutlineNode[] | undefined;
  while (end - performance.now() >= PATIENCE_MS) {
    const start = performance.now();
    const silent = silentFramesIn(page, glances);
    const isNew = silent.some(frame => !deadFrames.has(frame));
    const wait = silent.length === 0 ? LIMIT_MS : isNew ? FIRST_PATIENCE_MS : patience;
    const limit = Math.min(wait, end - start);
    outline = await tryOutline(page, limit, glances);

    const now = performance.now();
    const isComplete = now - start < limit;
    const hasWoken = silent.some(frame => glances.byFrame.has(frame));
    // The driver gives up on all frames at once, also on those that were about to answer.
    const lacksMore = patience < LONGER_PATIENCE_MS && countEmptyFrames(outline ?? []) > silent.length;
    for (const frame of silentFramesIn(page, glances)) deadFrames.add(frame);
    if (outline && (isComplete || !(hasWoken || lacksMore))) return outline;
    patience = outline ? LONGER_PATIENCE_MS : 2 * patience;
    // Another document is just coming.
    if (!outline && isComplete) await pause(RETRY_PAUSE_MS);
  }
  return outline;
}

/**
 * No outline can do without the main document. A reading that is given up because of it only begins anew, and on a busy
 * machine none would come to its end.
 */
const silentFramesIn = (page: Page, { silentFrames }: Glances): Frame[] =>
  silentFrames.filter(frame => frame !== page.mainFrame());

async function tryOutline(page: Page, limit: number, glances: Glances): Promise<OutlineNode[] | undefined> {
  const { main, byFrame } = glances;
  const hasStates = [...byFrame.values()].some(({ shownStates }) => shownStates.length > 0);
  const boxes = !main || main.namelessControls.length > 0 || hasStates;
  try {
    const told = (await page.ariaSnapshotJSON({ mode: 'ai', timeout: limit, boxes })) as OutlineNode[];
    const outline = makeReadable(told, glances.lineBreaks);
    // A busy page answers the glance late, but before it gives its outline.
    if (boxes) {
      addShownStates(outline, glances.main?.shownStates ?? []);
      await addStatesInFrames(page, outline, glances);
      addNamelessControls(outline, glances.main?.namelessControls ?? []);
    }
    return outline;
  } catch (error) {
    // The end of a page is an error. One that is busy, or just loading another document, only gives no outline.
    if (page.isClosed() || /crashed|has been closed/i.test(String(error))) throw error;
    return undefined;
  }
}

/** Each document knows the places of its own elements. */
async function addStatesInFrames(
  page: Page,
  nodes: readonly OutlineNode[],
  { byFrame, main }: Glances,
): Promise<void> {
  const telling = [...byFrame.values()].filter(glance => glance !== main && glance.shownStates.length > 0);
  if (telling.length === 0) return;
  const search = async (node: OutlineNode): Promise<void> => {
    if (typeof node === 'string') return;
    if (node.role === 'iframe' && node.ref) {
      const element = await page.$(`aria-ref=${node.ref}`).catch(() => null);
      const frame = await element?.contentFrame().catch(() => null);
      addShownStates(childrenOf(node), (frame && byFrame.get(frame)?.shownStates) ?? []);
    }
    await Promise.all(childrenOf(node).map(search));
  };
  await Promise.all(nodes.map(search));
}

const countEmptyFrames = (nodes: readonly OutlineNode[]): number =>
  nodes.reduce((count, node) => {
    const children = childrenOf(node);
    const isEmpty = typeof node !== 'string' && node.role === 'iframe' && children.length === 0;
    return count + (isEmpty ? 1 : countEmptyFrames(children));
  }, 0);
