// Whether a step's files have been uploaded for it. Plans name a file in several steps: mostly because one chooses it and
// the next one presses "Upload", sometimes because it is uploaded twice on purpose.
import { CONDITION } from '../../plans/stepControls.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { deedsIn, deedsUnder, fileNameOf, textOfStep } from './deeds.ts';

export const hasSentFiles = (run: PlanRun, step: StepFacts): boolean =>
  step.uploads.map(fileNameOf).every(file => hasSent(run, step, file));

function hasSent(run: PlanRun, step: StepFacts, file: string): boolean {
  const sends = ({ files }: { files: readonly string[] }) => files.map(fileNameOf).includes(file);
  const uploads = deedsIn(run).filter(sends).length;
  const text = textOfStep(run, step);
  const isRepeated = AGAIN.test(text);
  if (!isUploadOfItsOwn(text) || !(isRepeated || isNamedIn(step, file, text))) return uploads > 0;

  const own = (each: StepFacts) => deedsUnder(run, each).filter(sends).length;
  if (own(step) > 0) return true;
  // Markers come late or not at all, so what no other step needs may have been for this one.
  const others = run.steps.filter(
    each =>
      each !== step &&
      sends(each) &&
      isUploadOfItsOwn(textOfStep(run, each)) &&
      (own(each) > 0 || (each.index < step.index && !each.isSkipped)),
  );
  return uploads > Math.max(others.length, isRepeated ? 1 : 0);
}

const ORDER = /(?:^|[.,;:!]|\b(?:and|then|please|now))\s*(?:re-?)?upload\s+\S/i;
const AGAIN = /\b(?:again|once more|another time|(?:second|third) time|re-?upload)\b/i;

/** 'Click "Upload"' only sends what is chosen already. */
const isUploadOfItsOwn = (text: string): boolean => ORDER.test(text) && !CONDITION.test(text);

const isNamedIn = ({ step: { fileAssets = [] } }: StepFacts, file: string, text: string): boolean =>
  [file, ...fileAssets.map(({ originalName }) => originalName)].some(name => name && text.includes(name));
