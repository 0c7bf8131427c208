// A plan becomes the call for the agent that carries it out. No model has to put it into words.
import type { ChatSession } from '@zorvanta/shared-types';
import type { PlanItem } from '../../contracts/checkpoints.ts';
import { addressTypedSinceScope } from '../checkpoints/scope.ts';
import type { SpawnArgs } from '../children/spawn.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { buildChildPromptFromPlan } from '../intent/childTask.ts';
import { findLatestExplicitUrlOverridePlanIndex } from '../intent/explicitUrl.ts';
import { completeControls } from '../intent/intentRepair.ts';
import { describeSignInMethod, type SignIn } from './signIn.ts';

/** In the order of the plans. */
export function buildSpawnArgs(
  runtime: CoordinatorRuntime,
  { config }: ChatSession,
  plans: readonly PlanItem[],
  signIn: SignIn,
): SpawnArgs[] {
  const typedUrl = addressTypedSinceScope(runtime);
  const correctedIndex = findLatestExplicitUrlOverridePlanIndex(plans, typedUrl);
  return plans.map((plan, index) => {
    const task = buildChildPromptFromPlan(plan, {
      isMobile: config.platform === 'mobile',
      // One that a plan has already corrects nothing.
      latestExplicitUrl: correctedIndex === undefined ? undefined : typedUrl,
      overrideWithLatestExplicitUrl: index === correctedIndex,
    });
    const { area, focus, url } = plan;
    return {
      ...completeControls(runtime, 'scope plan', plan, { area, focus, url, ...task }),
      type: 'explorer',
      label: area.trim() || 'Explorer',
      scope: task.scope,
      prompt: [task.prompt, describeSignInMethod(signIn, plan)].filter(Boolean).join('\n\n'),
    };
  });
}
