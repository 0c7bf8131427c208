// Plans that cannot run: there is nothing to do, or a stored file cannot be had. All else the agent tries.
import { findPlanFiles } from '../../plans/uploadFiles.ts';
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

/** Also finds the files of all steps. */
export async function blockMissingFiles(run: PlanRun): Promise<void> {
  const { files, missing } = await findPlanFiles(run.plan.steps, run.runtime.baseDeps);
  for (const [index, paths] of files) run.step(index)!.files = paths;
  const [first, ...others] = missing;
  if (!first) return;
  const { stepNumber: stepIndex, fileName } = first;
  run.runtime.log('error', 'RunnerRuntime', 'plan_files_missing', { testPlanId: run.plan.id, missing });
  const rest = others.length > 0 ? `, and ${others.length} more cannot either` : '';
  const obstacle = `The file "${fileName}" of step ${stepIndex} cannot be had on this machine${rest}.`;
  const question = 'Attach it here again under the same name, then run the plan.';
  beginStep(run, run.step(stepIndex)!);
  await book(run, {
    status: 'blocked',
    terminationReason: 'supervisor_halted',
    summary: obstacle,
    message: {
      text: `${obstacle} ${question}`,
      actionName: 'exploration_blocked',
      actionArgs: { stepIndex, attempted: 'To find the files of the plan', obstacle, question },
    },
  });
}
