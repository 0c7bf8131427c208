// Nothing here calls it. It is for agents that are to remember where on a phone a thing is that was hard to hit.
import { newId, type ProjectMemoryItem } from '@zorvanta/shared-types';
import { mobileActionsOf } from '../contracts/actionKinds.ts';
import type { ActionExecution, ToolCall } from '../contracts/loop.ts';
import type { MemoryRepo } from '../contracts/services.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { isDuplicateMemory } from '../memory/memoryDedup.ts';
import { textOf } from '../reading/words.ts';
import { isMobileAction } from '../tools/mobileTools.ts';

export interface TapAttempt {
  /** 0 to 1000 in both axes. */
  x: number;
  y: number;
  intent: string;
  /** Length of the base64 text; 0 without a picture. */
  postScreenshotSize: number;
}

/** From this relative difference in size on, two pictures show different screens. */
export const SCREENSHOT_CHANGE_THRESHOLD = 0.1;

/** Notices which of several taps at one thing finally worked, so that the project can remember where it is. */
export class TapRetryTracker {
  #currentScreen: string | null = null;
  /** On the current screen, oldest first. */
  #attempts: TapAttempt[] = [];

  recordTap(
    screen: string,
    x: number,
    y: number,
    intent: string,
    postScreenshotSize: number,
  ): { memoryProposal?: string } {
    const tap = { x, y, intent, postScreenshotSize };
    const change = this.detectScreenChange(screen, postScreenshotSize);
    if (change === 'none') {
      this.#currentScreen ??= screen;
      this.#attempts.push(tap);
      return {};
    }

    const wasRetried = this.#attempts.length >= 2;
    // An agent that names another screen has seen what the tap before this one did.
    const successful = change === 'name' ? this.#attempts.at(-1) : tap;
    const oldScreen = this.#currentScreen;
    this.#currentScreen = screen;
    this.#attempts = [tap];
    if (!wasRetried || !successful) return {};
    return {
      memoryProposal: `On '${oldScreen}', '${successful.intent}' succeeded at tap coordinates (${successful.x}, ${successful.y})`,
    };
  }

  /** "name": the agent says that it is elsewhere. "size": the picture after the tap differs from the one before. */
  detectScreenChange(screen: string, screenshotSize: number): 'name' | 'size' | 'none' {
    if (this.#currentScreen !== null && this.#currentScreen !== screen) return 'name';
    const previousSize = this.#attempts.at(-1)?.postScreenshotSize;
    if (previousSize === undefined || screenshotSize === 0) return 'none';
    if (previousSize === 0) return this.#attempts.length >= 2 ? 'size' : 'none';
    const difference = Math.abs(screenshotSize - previousSize) / previousSize;
    return difference >= SCREENSHOT_CHANGE_THRESHOLD ? 'size' : 'none';
  }

  reset(): void {
    this.#currentScreen = null;
    this.#attempts = [];
  }
}

export interface TapRetryHost {
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

const TAPS = mobileActionsOf('click', 'menu');

/** Follows one mobile call and remembers a place that was hard to hit. A failing store reaches the caller. */
export async function trackTapRetry(
  host: TapRetryHost,
  tracker: TapRetryTracker,
  { name, args }: Pick<ToolCall, 'name'> & Partial<Pick<ToolCall, 'args'>>,
  execution: Pick<ActionExecution, 'observation'>,
  memoryRepo: Pick<MemoryRepo, 'upsert'>,
  projectId: string,
  knownItems: ProjectMemoryItem[],
  isMobile: boolean,
): Promise<void> {
  if (!TAPS.has(name)) {
    if (isMobile && isMobileAction(name)) tracker.reset();
    return;
  }

  const { memoryProposal: text } = tracker.recordTap(
    textOf(args?.screen),
    Number(args?.x) || 0,
    Number(args?.y) || 0,
    textOf(args?.intent),
    execution.observation.screenshot.length,
  );
  if (!text) return;
  const knownTexts = knownItems.map(item => item.text);
  if (isDuplicateMemory(text, knownTexts)) return;

  const now = Date.now();
  const item: ProjectMemoryItem = {
    id: newId('mem'),
    projectId,
    text,
    source: 'system',
    createdAt: now,
    updatedAt: now,
  };
  await memoryRepo.upsert(item);
  knownItems.push(item);
  host.log('info', 'TapRetryTracker', 'Memory saved', { text: text.slice(0, 120) });
}
