import { setTimeout as pause } from 'node:timers/promises';
import type { Frame, Page } from 'playwright-core';
import type { Rest } from '../../inPage/changes/rest.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';

/** What a page gets on top of its limit to answer at all. */
const ANSWER_MS = 250;

const QUIET: Rest = { hasChanged: false, isNew: false };
const BUSY: Rest = { hasChanged: true, isNew: false, isWorking: true };

/**
 * Waits until the page and the frames in it hold still. When nothing has changed so far, they get `patience` to begin.
 * Nothing when the document has gone away meanwhile.
 */
export async function comeToRest(page: Page, patience: number, limit: number): Promise<Rest | undefined> {
  const start = performance.now();
  const frames = page.frames();
  const [rest, ...inFrames] = await Promise.all(frames.map(frame => ask(frame, 0, limit)));
  const changed = [rest, ...inFrames].find(each => each?.hasChanged);
  const isWorking = [rest, ...inFrames].some(each => each?.isWorking);
  if (!rest || changed || patience <= 0 || isWorking)
    return rest && { ...rest, ...changed, isNew: rest.isNew, isWorking };
  const spent = performance.now() - start;
  return firstChange(frames, patience - spent, limit - spent);
}

/** Waits for the words in which the page tells of something that happened so many milliseconds ago. */
export async function awaitWords(page: Page, ago: number, limit: number): Promise<boolean> {
  const answers = page.frames().map(async frame => {
    const answer = askPage(frame, 'awaitWords', ago, limit);
    if (!(await withLimit('words of the page', limit + ANSWER_MS, answer))) throw new Error('No words');
    return true;
  });
  return Promise.any(answers).catch(() => false);
}

async function firstChange(frames: Frame[], patience: number, limit: number): Promise<Rest | undefined> {
  const changes = frames.map(async frame => {
    const rest = await ask(frame, patience, limit);
    if (rest && !rest.hasChanged && !rest.isWorking) throw new Error('No change');
    return rest;
  });
  return Promise.any(changes).catch(() => QUIET);
}

async function ask(frame: Frame, patience: number, limit: number): Promise<Rest | undefined> {
  const isMain = frame.parentFrame() === null;
  try {
    const answer = askPage(frame, 'comeToRest', patience, limit);
    const rest = await withLimit('page at rest', limit + ANSWER_MS, answer);
    // Another document in a frame is a change like any other.
    return isMain || rest.leavesFor === 'download' ? rest : { ...rest, isNew: false, leavesFor: undefined };
  } catch (error) {
    // An advertisement that does not answer says nothing about the page around it.
    if (!isMain) return QUIET;
    // A page that cannot answer is working on something.
    if (error instanceof TimeLimitError) return BUSY;
    // The browser is about to say where the page has gone.
    await pause(10);
    return undefined;
  }
}
