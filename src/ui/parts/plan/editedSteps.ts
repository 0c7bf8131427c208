// What becomes of a plan's steps when somebody has rewritten their text. The text shows little of a step: its files, its
// account and what runs have learned stay with the line that the step has become.
import { isStrict, type PlanCriterion, type PlanStep } from '@zorvanta/shared-types';
import { matchInOrder } from './matchInOrder.ts';
import { expectedValueInCheck } from './stepGrades.ts';
import {
  type ParsedStep,
  parseStepsText,
  renderCheck,
  renderStepsText,
  VALUE_MARK,
  type WrittenCriterion,
} from './stepsText.ts';

/** The least likeness of a reworded text to what it was. */
export const STEP_MATCH_MIN_SIMILARITY = 0.5;

/** In the order of the text. A step that was not touched comes back as it was, to the last field. */
export function matchEditedSteps(editedText: string, oldSteps: readonly PlanStep[]): PlanStep[] {
  const parsed = parseStepsText(editedText);
  const before = oldSteps.map(step => ({ step, shown: parseStepsText(renderStepsText([step]))[0]! }));
  // Steps that read the same may have learned different things: which of them has gone, their neighbours tell.
  const stayed = matchInOrder(
    parsed.map(now => JSON.stringify(now)),
    before.map(({ shown }) => JSON.stringify(shown)),
  );
  const taken = new Set(stayed.values());
  const origins = pairUp(
    parsed.filter((_, place) => !stayed.has(place)),
    before.filter((_, place) => !taken.has(place)),
    STEP_MATCH_MIN_SIMILARITY,
    (now, { shown }) => {
      if (isUntouched(now, shown)) return 3;
      return now.written === shown.written ? 2 : wordSimilarity(now.written, shown.written);
    },
  );
  return parsed.flatMap((now, place) => {
    const origin = before[stayed.get(place) ?? -1] ?? origins.get(now);
    if (origin && isUntouched(now, origin.shown)) return origin.step;
    const isOnlyNumber = now.text === '' && now.criteria.length === 0;
    return isOnlyNumber ? [] : mergeParsedStep(now, origin?.step);
  });
}

const isUntouched = (now: ParsedStep, shown: ParsedStep): boolean =>
  JSON.stringify(now) === JSON.stringify(shown);

/** Gives each new thing the old one that it is most like, and each old one once. Of equals, the first get the first. */
function pairUp<New, Old>(
  news: readonly New[],
  olds: readonly Old[],
  least: number,
  likeness: (now: New, old: Old) => number,
): ReadonlyMap<New, Old> {
  const pairs = news
    .flatMap(now => olds.map(old => ({ now, old, value: likeness(now, old) })))
    .filter(({ value }) => value >= least)
    .sort((a, b) => b.value - a.value);
  const origins = new Map<New, Old>();
  const taken = new Set<Old>();
  for (const { now, old } of pairs) {
    if (origins.has(now) || taken.has(old)) continue;
    origins.set(now, old);
    taken.add(old);
  }
  return origins;
}

/** The share of their words that two texts have in common, from 0 to 1. */
export function wordSimilarity(one: string, other: string): number {
  const [words, others] = [wordsOf(one), wordsOf(other)];
  const all = new Set([...words, ...others]).size;
  return all === 0 ? 1 : (words.size + others.size - all) / all;
}

const wordsOf = (text: string): Set<string> => new Set(text.toLowerCase().match(/\S+/g));

// ---- Merging

export function mergeParsedStep(parsed: ParsedStep, old: PlanStep | undefined): PlanStep {
  const { criteria } = parsed;
  if (!old) {
    const type = criteria.length > 0 ? 'verify' : parsed.inferredType;
    return { text: parsed.text, type, ...(type === 'verify' && { criteria: alignCriteria(criteria) }) };
  }
  const wasVerify = old.type === 'verify';
  const tag = parsed.written.slice(0, -parsed.text.length);
  const text = tag && old.text.startsWith(tag) ? parsed.written : parsed.text;
  const step: PlanStep = { ...old, text, type: criteria.length > 0 ? 'verify' : old.type };
  if (criteria.length > 0 || (wasVerify && old.criteria)) {
    step.criteria = alignCriteria(criteria, wasVerify ? old.criteria : []);
  }
  if (!isStillMeant(old.verbatimInput, old.text, text)) {
    delete step.verbatimInput;
    delete step.verbatimInputSource;
  }
  const [role, before, now] = [old.credentialRole, old.text, text].map(each => each?.toLowerCase());
  if (!isStillMeant(role, before!, now!)) delete step.credentialRole;
  return step;
}

/**
 * Whether a value that the text does not show as such goes with the new text. A run would use it, whatever the text says:
 * who replaces "Ann" by "Bob" in a step wants Bob to be typed.
 */
export const isStillMeant = (value: string | undefined, before: string, now: string): boolean =>
  !value || now.includes(value) || !before.includes(value);

export function alignCriteria(
  written: readonly WrittenCriterion[],
  old: readonly PlanCriterion[] = [],
): PlanCriterion[] {
  const origins = pairUp(written, old, 0, ({ line }, criterion) => {
    const before = renderCheck(criterion).trim();
    return line === before ? 2 : wordSimilarity(line, before);
  });
  return written.map(criterion => mergeCriterion(criterion, origins.get(criterion)));
}

/** What was learned or derived from the old words goes with them. */
export function mergeCriterion(
  { line, strict }: WrittenCriterion,
  old: PlanCriterion | undefined,
): PlanCriterion {
  if (old && line === renderCheck(old).trim()) return isStrict(old) === strict ? old : { ...old, strict };
  const mark = old?.check.includes(VALUE_MARK) ? -1 : line.lastIndexOf(VALUE_MARK);
  if (mark > 0) {
    return { check: line.slice(0, mark), strict, expectedValue: line.slice(mark + VALUE_MARK.length) };
  }
  const { expectedValue = '' } = old ?? {};
  return { check: line, strict, ...(expectedValueInCheck(line, expectedValue) && { expectedValue }) };
}
