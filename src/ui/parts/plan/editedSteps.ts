// What becomes of a plan's steps when somebody has rewritten their text. The text does not show all of a step: its account and
// what runs have learned stay with the line that the step has become.
import {
  criteriaOf,
  filesOf,
  findNamedFiles,
  stepOfChecks,
  withFilesOfText,
  withNamedFiles,
} from '@zorvanta/engine-core';
import {
  checkIn,
  fileNamesOf,
  hasInputBelow,
  isProjectFileAsset,
  isStrict,
  matchInOrder,
  type PlanCriterion,
  type PlanStep,
  readInputBelow,
  withAccountNamed,
  withInputNamed,
} from '@zorvanta/shared-types';
import { oneValueEach, readExactValue } from './exactValues.ts';
import { expectedValueInCheck, saysWhole } from './stepGrades.ts';
import {
  DEED,
  LINE_BREAK,
  type ParsedStep,
  parseStepsText,
  renderCheck,
  renderStepsText,
  type WrittenCriterion,
} from './stepsText.ts';

/** The least likeness of a reworded text to what it was. */
export const STEP_MATCH_MIN_SIMILARITY = 0.5;

/**
 * In the order of the text. A step that was not touched comes back as it was, to the last field. Files that the plan did not
 * have are there by their names alone.
 */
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
    (now, { step, shown }) => {
      if (isUntouched(now, shown)) return 3;
      if (now.written === shown.written) return 2;
      const [one, other] = [readInputBelow(now.written), readInputBelow(shown.written)];
      // With the account that the text shows, and without.
      const likeness = Math.max(...[other, step].map(({ text }) => wordSimilarity(one.text, text)));
      // Few steps have a text below them, and whoever rewrites one all over means the same step. So does who leaves its checks.
      const hasSameChecks =
        now.criteria.length > 0 &&
        JSON.stringify(now.criteria) === JSON.stringify(shown.criteria) &&
        !isDeed(now, undefined);
      return (one.verbatimInput && other.verbatimInput) || hasSameChecks
        ? Math.max(likeness, STEP_MATCH_MIN_SIMILARITY)
        : likeness;
    },
  );
  // What a check has learned belongs to its place, and a repeated deed is the same once more.
  const repeated = (now: ParsedStep) =>
    before.find(({ step, shown }) => step.type !== 'verify' && isUntouched(now, shown));
  const known = filesOf(oldSteps);
  const edited = parsed.flatMap((now, place) => {
    const origin = before[stayed.get(place) ?? -1] ?? origins.get(now) ?? repeated(now);
    if (origin && isUntouched(now, origin.shown)) return origin.step;
    const isOnlyNumber = now.text === '' && now.criteria.length + now.files.length === 0;
    if (isOnlyNumber) return [];
    const old = origin && withAccountNamed(origin.step);
    const merge = (written: ParsedStep) => withFiles(mergeParsedStep(written, old), now.files);
    const merged = isDeed(now, old)
      ? [merge({ ...now, criteria: [] }), stepOfChecks(alignCriteria(now.criteria))]
      : [merge(now)];
    return old ? merged : merged.map(step => withFilesOfText(step, known));
  });
  return findNamedFiles(edited, known);
}

/** Who leaves the lines alone means the same files. Those of the project stand in the text. */
function withFiles(step: PlanStep, files: string[]): PlanStep {
  if (String(files) === String(fileNamesOf(step))) return step;
  const { fileAssets = [], ...others } = step;
  const { fileAssets: named = [] } = withNamedFiles({ ...others, files });
  const all = [...named, ...fileAssets.filter(isProjectFileAsset)];
  return all.length > 0 ? { ...others, fileAssets: all } : others;
}

/** Agents change nothing at steps that check. What is to be done stays a step of its own, and the checks come behind it. */
const isDeed = (now: ParsedStep, old: PlanStep | undefined): boolean =>
  now.criteria.length > 0 &&
  !hasOnlyChecks(now) &&
  (old ? old.type !== 'verify' : now.inferredType !== 'verify' && DEED.test(now.text));

const hasOnlyChecks = ({ text, criteria }: ParsedStep): boolean => text === criteria[0]?.line;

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

const hasWordsOf = (text: string, part: string): boolean => {
  const words = wordsOf(text);
  return [...wordsOf(part)].every(word => words.has(word));
};

// ---- Merging

export function mergeParsedStep(now: ParsedStep, old: PlanStep | undefined): PlanStep {
  if (hasOnlyChecks(now)) {
    const before = old?.type === 'verify' ? old : undefined;
    return { ...before, ...stepOfChecks(alignCriteria(now.criteria, before?.criteria)) };
  }
  if (!old || !hasInputBelow(old)) return mergeWords(now, old);
  const { text, verbatimInput } = readInputBelow(now.text);
  const { verbatimInput: before, verbatimInputSource: _, ...others } = old;
  const isSame = verbatimInput === before?.replace(LINE_BREAK, '\n');
  return withInputNamed(
    mergeWords(
      { ...now, text, written: readInputBelow(now.written).text },
      isSame ? old : { ...others, ...(verbatimInput && { verbatimInput }) },
    ),
  );
}

function mergeWords(written: ParsedStep, old: PlanStep | undefined): PlanStep {
  const parsed = takeOutValues(written, old);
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
    // So far, the text was the only check, and who adds others wants it as well, unless one of them says the same and more.
    const isOwnCheck =
      !old.criteria?.length && criteria.length > 0 && parsed === written && text === old.text;
    const isSaid = criteria.some(({ line }) => hasWordsOf(line, checkIn(text)));
    const aligned = alignCriteria(criteria, wasVerify ? old.criteria : []);
    step.criteria = isOwnCheck && !isSaid ? [...criteriaOf(old), ...aligned] : aligned;
  }
  if (!isStillMeant(old.verbatimInput, old.text, text)) {
    delete step.verbatimInput;
    delete step.verbatimInputSource;
  }
  // The old text has named it. The new one may mean somebody else in any words, and whatever stood beside it would win.
  if (text !== old.text) delete step.credentialRole;
  return step;
}

/** A verify step may name no check, and then its own text is the only one: a value in it is a value of that check. */
function takeOutValues(parsed: ParsedStep, old: PlanStep | undefined): ParsedStep {
  const { text, criteria, inferredType } = parsed;
  const found = readExactValue(text, old?.text);
  // Above other checks, an arrow within the words rather tells the way to a page.
  const isMeant = found?.isBelow
    ? criteria.length > 0 || [old?.type, inferredType].includes('verify')
    : criteria.length === 0 && (old?.type ?? inferredType) === 'verify';
  if (!found || !isMeant) return parsed;
  const check = checkIn(found.words);
  const values = oneValueEach(text).map(each => readExactValue(each, old?.text)!.value);
  const tag = parsed.written.slice(0, parsed.written.length - text.length);
  return {
    ...parsed,
    text: found.words,
    written: tag + found.words,
    criteria: [...values.map(value => ({ line: `${check}\n→ ${value}`, strict: true })), ...criteria],
  };
}

/**
 * Whether a value that the text does not show as such goes with the new text. A run would use it, whatever the text says:
 * who replaces "Ann" by "Bob" in a step wants Bob to be typed.
 */
export const isStillMeant = (value: string | undefined, before: string, now: string): boolean =>
  !value || saysWhole(now, value) || !saysWhole(before, value);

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
  const exact = readExactValue(line, old?.check);
  const isSame = exact?.words === old?.check && exact?.value === old?.expectedValue;
  if (old && (isSame || line === renderCheck(old).trim())) {
    return isStrict(old) === strict ? old : { ...old, strict };
  }
  if (exact) return { check: exact.words, strict, expectedValue: exact.value };
  const { expectedValue = '' } = old ?? {};
  return { check: line, strict, ...(expectedValueInCheck(line, expectedValue) && { expectedValue }) };
}
