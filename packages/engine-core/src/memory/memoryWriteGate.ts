// How much an agent may add to a project's memory by itself.
import { DEFAULT_THRESHOLD, isDuplicateMemory } from './memoryDedup.ts';

export { memoryWritebackEnabled } from '../ground/featureFlags.ts';

export const FROZEN_NEAR_DUP_THRESHOLD = DEFAULT_THRESHOLD;
export const PROVISIONAL_MEMORY_WRITE_CAP_PER_RUN = 3;

export interface MemoryWriteParams {
  /** Facts that may cite one run. */
  writeCapPerRun: number;
  /** Similarity from which on a fact repeats another. */
  nearDupThreshold: number;
  /** Facts of one Coordinator. */
  sessionVolumeCap: number;
}

export const PROVISIONAL_MEMORY_WRITE_PARAMS: Readonly<MemoryWriteParams> = {
  writeCapPerRun: PROVISIONAL_MEMORY_WRITE_CAP_PER_RUN,
  nearDupThreshold: FROZEN_NEAR_DUP_THRESHOLD,
  sessionVolumeCap: 8,
};

/** What a Coordinator has written so far. Only stored facts count. */
export interface MemoryWritebackState {
  writesThisSession: number;
  /** By id of the cited run. */
  writesByRun: Map<string, number>;
  writtenTextsThisSession: string[];
}

export const createMemoryWritebackState = (): MemoryWritebackState => ({
  writesThisSession: 0,
  writesByRun: new Map(),
  writtenTextsThisSession: [],
});

export type MemoryWriteRefusal = 'volume' | 'capped' | 'near-dup';
export type MemoryWriteDecision =
  { accept: true; reason: 'written' } | { accept: false; reason: MemoryWriteRefusal };

export function evaluateMemoryWriteGate(write: {
  candidate: string;
  existingTexts: readonly string[];
  writesThisRun: number;
  writesThisSession: number;
  params?: MemoryWriteParams;
}): MemoryWriteDecision {
  const { params = PROVISIONAL_MEMORY_WRITE_PARAMS } = write;
  if (write.writesThisSession >= params.sessionVolumeCap) return { accept: false, reason: 'volume' };
  if (write.writesThisRun >= params.writeCapPerRun) return { accept: false, reason: 'capped' };
  if (isDuplicateMemory(write.candidate, write.existingTexts, params.nearDupThreshold)) {
    return { accept: false, reason: 'near-dup' };
  }
  return { accept: true, reason: 'written' };
}
