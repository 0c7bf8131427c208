/*
 * Holds the default limits of the loop detector and fills a partial config up with them.
 * `resolveLoopLimits` returns a complete set, so its callers need no fallbacks of their own.
 */
import type { LoopDetectorConfig } from '@zorvanta/shared-types';

export const DEFAULT_WARN_THRESHOLD = 3;
export const DEFAULT_FORCE_BLOCK_THRESHOLD = 5;
/**
 * As with the pair above, the warning comes before the block by default: 4 before 6, and 3 before
 * 5.
 */
export const DEFAULT_NO_PROGRESS_WARN_THRESHOLD = 4;
export const DEFAULT_NO_PROGRESS_FORCE_BLOCK_THRESHOLD = 6;
export const DEFAULT_DRAIN_TIMEOUT_BLOCK_THRESHOLD = 3;
export const DEFAULT_CUMULATIVE_WARN_FORCE_BLOCK_THRESHOLD = 4;
export const DEFAULT_STRUCTURAL_NO_PROGRESS_FORCE_BLOCK_THRESHOLD = 30;
export const DEFAULT_EXPLORATION_MULTIPLIER = 2;
export const DEFAULT_NOVEL_REF_BUDGET = 8;
export const DEFAULT_TRACK_NOVEL_SCREEN_CONTENT = false;
export const DEFAULT_REARM_URL_NOVELTY = false;

/** New outlines that count as progress in one step, and as many new canvas pictures. */
export const NOVEL_SCREEN_BUDGET = 24;
/** New addresses that count as progress in one loop run, where they are remembered for all of it. */
export const NOVEL_URL_BUDGET = 40;

/**
 * With every field required, a limit added to the config type fails to compile below until it is
 * resolved there too.
 */
export type LoopLimits = Required<LoopDetectorConfig>;

export function resolveLoopLimits(config: LoopDetectorConfig): LoopLimits {
  // `??` replaces only null and undefined, so an explicit 0 or false stands. Each limit is
  // resolved by itself: `{ forceBlockThreshold: 2 }` leaves `warnThreshold` at 3, and the block
  // then has the lower number.
  return {
    warnThreshold: config.warnThreshold ?? DEFAULT_WARN_THRESHOLD,
    forceBlockThreshold: config.forceBlockThreshold ?? DEFAULT_FORCE_BLOCK_THRESHOLD,
    noProgressWarnThreshold: config.noProgressWarnThreshold ?? DEFAULT_NO_PROGRESS_WARN_THRESHOLD,
    noProgressForceBlockThreshold:
      config.noProgressForceBlockThreshold ?? DEFAULT_NO_PROGRESS_FORCE_BLOCK_THRESHOLD,
    drainTimeoutBlockThreshold: config.drainTimeoutBlockThreshold ?? DEFAULT_DRAIN_TIMEOUT_BLOCK_THRESHOLD,
    cumulativeWarnForceBlockThreshold:
      config.cumulativeWarnForceBlockThreshold ?? DEFAULT_CUMULATIVE_WARN_FORCE_BLOCK_THRESHOLD,
    structuralNoProgressForceBlockThreshold:
      config.structuralNoProgressForceBlockThreshold ?? DEFAULT_STRUCTURAL_NO_PROGRESS_FORCE_BLOCK_THRESHOLD,
    explorationMultiplier: config.explorationMultiplier ?? DEFAULT_EXPLORATION_MULTIPLIER,
    novelRefBudget: config.novelRefBudget ?? DEFAULT_NOVEL_REF_BUDGET,
    trackNovelScreenContent: config.trackNovelScreenContent ?? DEFAULT_TRACK_NOVEL_SCREEN_CONTENT,
    rearmUrlNovelty: config.rearmUrlNovelty ?? DEFAULT_REARM_URL_NOVELTY,
  };
}
