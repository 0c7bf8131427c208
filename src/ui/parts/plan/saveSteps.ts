import { findNamedFiles, otherFileIn, unknownFiles } from '@zorvanta/engine-core';
import {
  appStore,
  attachProjectFilesToSteps,
  filesToName,
  type PlanDraft,
  replaceCachedTestPlanAction,
} from '@zorvanta/platform';
import {
  fileLinesOf,
  type PlanStep,
  type ProjectFileRecord,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { changePlan } from './changePlan.ts';
import { mergeEditedSteps } from './mergeEditedSteps.ts';
import { renderStepsText } from './stepsText.ts';

/**
 * Saves what the user has written, together with what others have changed since. Steps that both have rewritten are replaced
 * only when the user has seen those of the others, which is when they stand in `shown`. Else it fails, and shows them.
 */
export async function saveSteps(
  shown: TestPlanRecord,
  draft: PlanDraft,
  files: readonly ProjectFileRecord[] = [],
): Promise<void> {
  let unseen: TestPlanRecord | undefined;
  let fault: string | undefined;
  const seen = renderStepsText(shown.steps);
  const attached = await filesToName(shown);
  await changePlan(shown.id, stored => {
    const isSeen = renderStepsText(stored.steps) === seen;
    const merged = mergeEditedSteps(draft, stored.steps, isSeen);
    const named = findNamedFiles(merged ?? [], attached).map(step => nameProjectFiles(step, files));
    const steps = attachProjectFilesToSteps(named, files);
    fault = faultInFileLines(steps, stored.steps);
    unseen = merged ? undefined : stored;
    return merged && !fault ? { steps } : undefined;
  });
  if (fault) throw new Error(fault);
  if (!unseen) return;
  appStore.set(replaceCachedTestPlanAction, unseen);
  throw new Error('The same steps were changed elsewhere since you began to write. Yours are kept here.');
}

function faultInFileLines(steps: readonly PlanStep[], stored: readonly PlanStep[]): string | undefined {
  const written = steps.filter(step => !stored.includes(step));
  const [unknown] = unknownFiles(written);
  if (unknown) {
    return `There is no file "${unknown}". Attach it to the message box of this plan, and save again. Each file has a line of its own.`;
  }
  for (const step of written) {
    const other = otherFileIn(step, stored);
    if (other)
      return `Step ${steps.indexOf(step) + 1} speaks of "${other}", but below it stands "${fileLinesOf(step)[0]}". Change that line, or name its file in the step, too.`;
  }
  return undefined;
}

/** They stand in the text, so that each run gets them as they are by then. */
function nameProjectFiles(step: PlanStep, files: readonly ProjectFileRecord[]): PlanStep {
  const names = files.map(({ name }) => name.toLowerCase());
  const meant = unknownFiles([step]).filter(name => names.includes(name.toLowerCase()));
  if (meant.length === 0) return step;
  return {
    ...step,
    text: [step.text, ...meant.map(name => `{{${name}}}`)].join(' '),
    fileAssets: step.fileAssets?.filter(({ originalName }) => !meant.includes(originalName)),
  };
}
