// Whether a step's files have been uploaded for it. Plans name a file in several steps: mostly because one chooses it and
// the next one presses "Upload", sometimes because it is uploaded twice on purpose.
import { CONDITION } from '../../plans/stepControls.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { deedsIn, deedsUnder, fileNameOf, textOfStep } from './deeds.ts';

interface StepFile {
  /** As it was uploaded. */
  name: string;
  isNamed: boolean;
}

/** All that the step names. Of others it may hold more than it needs: whatever the user had attached. */
export function hasSentFiles(run: PlanRun, step: StepFacts): boolean {
  const files = filesOf(run, step);
  const named = files.filter(({ isNamed }) => isNamed);
  const isSent = (file: StepFile) => hasSent(run, step, file);
  return named.length > 0 ? named.every(isSent) : files.length === 0 || files.some(isSent);
}

function filesOf(run: PlanRun, step: StepFacts): StepFile[] {
  const text = textOfStep(run, step);
  return step.uploads.map((path, place) => {
    const name = fileNameOf(path);
    const { originalName } = step.step.fileAssets?.[place] ?? {};
    return { name, isNamed: text.includes(name) || Boolean(originalName && text.includes(originalName)) };
  });
}

function hasSent(run: PlanRun, step: StepFacts, { name, isNamed }: StepFile): boolean {
  const sends = ({ files }: { files: readonly string[] }) => files.map(fileNameOf).includes(name);
  const uploads = deedsIn(run).filter(sends).length;
  const text = textOfStep(run, step);
  const isRepeated = AGAIN.test(text);
  if (!isUploadOfItsOwn(text) || !(isRepeated || isNamed)) return uploads > 0;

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
