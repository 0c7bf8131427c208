// The saved values that a plan's steps ask for. A run that lacks one could only make it up.
import type { PlanStep } from '@zorvanta/shared-types';
import { matcherOf } from '../reading/negators.ts';
import { unifyQuotes } from '../reading/words.ts';

export interface MissingMemoryKey {
  key: string;
  /** The first step that reads it, from 1. */
  stepIndex: number;
  stepText: string;
}

/** What the plan reads before it has saved it itself, and the run does not have. */
export function findMissingRunMemoryReadReferences(
  steps: readonly PlanStep[],
  memory: ReadonlyMap<string, string>,
): MissingMemoryKey[] {
  const missing = new Map<string, MissingMemoryKey>();
  steps.forEach((step, position) => {
    const before = steps.slice(0, position).flatMap(textsOf);
    for (const key of textsOf(step).flatMap(readKeysIn)) {
      if (memory.has(key) || missing.has(key) || before.some(text => mayHaveSaved(text, key))) continue;
      missing.set(key, { key, stepIndex: position + 1, stepText: step.text });
    }
  });
  return [...missing.values()];
}

const textsOf = ({ text, criteria = [] }: PlanStep): string[] => [
  text,
  ...criteria.map(({ check }) => check),
];

const REFERENCE = /\b(?:run\s+)?memory\s+key\s+(?:"([^"]+)"|'([^']+)')/gi;
const REACH = 90;
const SAVE = 'save|store|record|capture|write|set';
const SAVES_TO = new RegExp(`\\b(?:${SAVE})\\b.*\\b(?:to|in|into|as|under)\\s+(?:the\\s+)?$`, 'is');
const READ =
  'open|navigate|go to|visit|load|use|using|read|retrieve|fill|enter|paste|select|click|verify|check|ensure|confirm|return to';
const READS_BEFORE = matcherOf(`${READ}|from|type|search`);
const READS_BEHIND = matcherOf(READ);

/** The keys whose values a text wants to have, and not those that it saves, or has saved itself by then. */
function readKeysIn(text: string): string[] {
  const plain = unifyQuotes(text);
  const references = [...plain.matchAll(REFERENCE)].map(({ 0: found, 1: one, 2: other, index }) => {
    const before = plain.slice(Math.max(0, index - REACH), index);
    const isSaved = SAVES_TO.test(before);
    return { key: (one ?? other)!.trim(), start: index, end: index + found.length, before, isSaved };
  });
  return references.flatMap(({ key, end, before }, order) => {
    const behind = plain.slice(end, Math.min(references[order + 1]?.start ?? Infinity, end + REACH));
    const isSaved = references.slice(0, order + 1).some(each => each.isSaved && each.key === key);
    return key && !isSaved && (READS_BEFORE.test(before) || READS_BEHIND.test(behind)) ? key : [];
  });
}

const SAVES =
  /\b(?:sav|stor|record|captur|writ|set|remember|not(?:e|ing)\b|keep|copy)|speicher|merk|notier|enregistr|mémoris|guard|recuerd|сохран|запомн/i;

/** However the step says it: a run that could have gone on must not be held back. */
const mayHaveSaved = (text: string, key: string): boolean => SAVES.test(text) && text.includes(key);
