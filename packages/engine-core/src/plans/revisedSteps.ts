// A model that changes a plan writes all its steps again, and leaves out much that it did not mean to take away.
import {
  extractFileTags,
  type FileAsset,
  fileNamesOf,
  isUploadStep,
  type PlanStep,
  quoteNames,
  type TestPlanV2Criterion,
} from '@zorvanta/shared-types';
import { filesOf, findNamedFiles, unknownFiles, withFilesOfText } from './planFileAssets.ts';
import { normalizedEquals } from './verbatimText.ts';

/**
 * The steps as written, with everything that steps of the same text had before and that was left out. `others` are files
 * that the steps may name besides those of the earlier ones.
 */
export function keepStoredFields(
  written: readonly PlanStep[],
  earlier: readonly PlanStep[],
  others: readonly FileAsset[] = [],
): PlanStep[] {
  const known = [...others, ...filesOf(earlier)];
  const claim = claimOnce(earlier);
  const kept = written.map(step => {
    const isSame = ({ text }: PlanStep) => isSameText(text, step.text);
    const before = claim(isSame);
    const criteria = step.criteria?.length
      ? step.criteria.map(criterion => keepLearned(criterion, before?.criteria))
      : before?.criteria;
    // Who only repeats its words means the same kind of step. A check that became an action would pass whatever the app does.
    const { type } = before && step.type !== 'verify' && !step.criteria?.length ? before : step;
    // Who repeats a step puts in the same files again.
    const same = before ?? earlier.find(isSame);
    const merged = { ...before, ...step, type, ...(criteria && { criteria }) };
    const { fileAssets = same?.fileAssets, ...whole } = merged;
    if (fileAssets?.length) return { ...whole, fileAssets };
    return same || fileAssets ? whole : withFilesOfText(whole, known);
  });
  return findNamedFiles(kept, known);
}

/**
 * What is wrong with the files that a model's steps name or leave out, in words for the model. `steps` is what it would get, and
 * `others` are files that they may name besides those of the earlier ones.
 */
export function faultInFiles(
  written: readonly PlanStep[],
  earlier: readonly PlanStep[],
  steps: readonly PlanStep[],
  others: readonly FileAsset[] = [],
): string | undefined {
  const [unknown] = unknownFiles(steps);
  if (unknown) {
    return `There is no file "${unknown}" here. \`files\` holds names of files that the plan has or that the user has attached.`;
  }
  // A step in new words may be the one that had the file, or another one in its place: only who has written it knows.
  const isOpen = ({ type, text, fileAssets }: PlanStep) =>
    type !== 'verify' && !fileAssets && !earlier.some(before => isSameText(before.text, text));
  const open = steps.filter((_, place) => isOpen(written[place]!));
  const [before, now] = [earlier, steps].map(plan => plan.flatMap(fileNamesOf)) as [string[], string[]];
  // The user may have attached what is to be uploaded, or a list of what is to be tested.
  const known = [...new Set([...before, ...fileNamesOf({ fileAssets: others })])];
  // The project's own files stand in the text.
  const uploads = open.filter(
    step => isUploadStep(step) && !step.fileAssets?.length && extractFileTags(step.text).length === 0,
  );
  if (uploads.length > 0 && known.length > 0) {
    return `Say in \`files\` what is uploaded by ${quoteNames(uploads.map(({ text }) => text))}: there is ${quoteNames(known)}. With [] it is none of these, and each run takes a sample file that fits.`;
  }
  return open.length > 0 && now.length < before.length
    ? `So far ${quoteNames(before)} were uploaded, and now less is. Say in \`files\` of each step that is new or has new words what it uploads, or [] for nothing.`
    : undefined;
}

/** What runs have learned for a check holds as long as the same value is expected. An empty one takes it away. */
function keepLearned(
  criterion: TestPlanV2Criterion,
  earlier: readonly TestPlanV2Criterion[] = [],
): TestPlanV2Criterion {
  const before = earlier.find(({ check }) => normalizedEquals(check, criterion.check));
  const { expectedValue = before?.expectedValue, ...rest } = criterion;
  if (before && expectedValue === before.expectedValue) return { ...before, ...rest };
  return expectedValue ? { ...rest, expectedValue } : rest;
}

/** Each earlier step is given back once at most, so that equal steps get the fields of equal steps in order. */
function claimOnce(steps: readonly PlanStep[]) {
  const left = [...steps];
  return (fits: (step: PlanStep) => boolean): PlanStep | undefined => {
    const index = left.findIndex(fits);
    return index < 0 ? undefined : left.splice(index, 1)[0];
  };
}

const isSameText = (one = '', other = ''): boolean => one.trim() !== '' && normalizedEquals(one, other);

/**
 * Steps that are gone, with nothing that could stand for them: a model that was asked to change one step may write no more
 * than that one. Checks are looked after by themselves.
 */
export function droppedSteps(written: readonly PlanStep[], earlier: readonly PlanStep[]): PlanStep[] {
  const claim = claimOnce(written);
  const gone = earlier.filter(before => !claim(({ text }) => isSameText(text, before.text)));
  const dropped = gone.filter(step => !hasCriteria(step));
  return gone.length > written.length - (earlier.length - gone.length) ? dropped : [];
}

// ---- A draft that lost all its checks

/** One lost check may be meant; all of them at once never are. */
export function isTotalCriteriaStrip(current: readonly PlanStep[], earlier: readonly PlanStep[]): boolean {
  return earlier.some(hasCriteria) && !current.some(hasCriteria);
}

/** Steps without checks get those of the earlier steps with the same text. */
export function carryOverUnchangedCriteria(
  current: readonly PlanStep[],
  earlier: readonly PlanStep[],
): PlanStep[] {
  const claim = claimOnce(earlier.filter(hasCriteria));
  return current.map(step => {
    if (hasCriteria(step)) return step;
    const before = claim(({ text }) => isSameText(text, step.text));
    return before ? { ...step, type: before.type, criteria: structuredClone(before.criteria) } : step;
  });
}

const hasCriteria = ({ criteria }: PlanStep): boolean => Boolean(criteria?.length);
