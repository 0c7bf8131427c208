// Plans that cannot run: nothing to do, a value that nobody saved, or a file that nobody has. Each ends the run.
import type { ChatMessage } from '@zorvanta/shared-types';
import { findMissingRunMemoryReadReferences } from '../../plans/runMemory.ts';
import { resolveUploads } from '../../plans/uploadFiles.ts';
import type { PlanRun } from '../planRun.ts';
import { beginStep, book } from '../runRecord.ts';

/** Where nothing is tested, nothing has passed. */
export async function blockEmptyPlan(run: PlanRun): Promise<void> {
  if (run.steps.length > 0) return;
  const text = 'This plan has no steps, so there is nothing to test. Add some and run it again.';
  await book(run, {
    status: 'blocked',
    terminationReason: 'supervisor_halted',
    summary: text,
    message: { text },
  });
}

export async function blockMissingValues(run: PlanRun): Promise<void> {
  const missing = findMissingRunMemoryReadReferences(run.plan.steps, run.memory);
  const [first] = missing;
  if (!first) return;
  const noun = missing.length === 1 ? 'key' : 'keys';
  const wanted = quoted(missing.map(({ key }) => key));
  const known =
    run.memory.size > 0
      ? `Available run memory keys: ${quoted([...run.memory.keys()])}.`
      : 'Run memory is empty.';
  const question = `The test plan references missing run memory ${noun}. Run the prerequisite plan that saves the value before retrying, or provide the value in run memory.`;
  await bookBlock(run, first.stepIndex, {
    text: question,
    attempted: `Use run memory ${noun}: ${wanted}`,
    obstacle: `Missing run memory ${noun}: ${wanted}. ${known}`,
    question,
  });
}

const quoted = (keys: readonly string[]): string => keys.map(key => `"${key}"`).join(', ');

/** Also finds the files of all upload steps. */
export async function blockMissingFiles(run: PlanRun): Promise<void> {
  const { files, missing } = await resolveUploads(run.plan.steps, run.runtime.baseDeps);
  for (const [index, paths] of files) run.step(index)!.files = paths;
  const [first, ...others] = missing;
  if (!first) return;
  const { stepNumber, fileName } = first;
  const rest = others.length > 0 ? ` ${others.length} more upload step(s) have the same problem.` : '';
  const obstacle = `Required file asset missing for step ${stepNumber}: "${fileName}" — the plan step has no usable fileAssets (re-save the plan with the file attached, or attach the file in chat and rebuild the plan).${rest}`;
  run.runtime.log('error', 'UploadAssetGuard', 'uploadAssetGuard:blocked', {
    runId: run.record.id,
    testPlanId: run.plan.id,
    failures: missing.map(({ stepText: _text, ...failure }) => failure),
  });
  await bookBlock(run, stepNumber, {
    text: obstacle,
    attempted: `Resolve the file asset for upload step ${stepNumber}`,
    obstacle,
    question:
      'This plan has upload steps whose file cannot be provided in this run. Re-save the plan with the file attached, or attach the file in chat and rebuild the plan, then retry.',
  });
}

interface Block {
  text: ChatMessage['text'];
  attempted: string;
  obstacle: string;
  question: string;
}

async function bookBlock(run: PlanRun, stepIndex: number, { text, ...block }: Block): Promise<void> {
  beginStep(run, run.step(stepIndex)!);
  await book(run, {
    status: 'blocked',
    terminationReason: 'supervisor_halted',
    summary: block.obstacle,
    message: { text, actionName: 'exploration_blocked', actionArgs: { stepIndex, ...block } },
  });
}
