// A plan becomes the call for the agent that carries it out. No model has to put it into words.
import type { ChatSession } from '@zorvanta/shared-types';
import type { PlanItem } from '../../contracts/checkpoints.ts';
import { broadenScopeForSignup } from '../../scope/navigationScope.ts';
import { latestScope } from '../chat/pendingScope.ts';
import type { LeadAgent } from '../lead.ts';
import { describeSignInMethod, type SignIn } from '../scoping/signIn.ts';
import type { SpawnArgs } from './order.ts';

/** In the order of the plans. */
export function buildSpawnArgs(
  runtime: LeadAgent,
  { config }: ChatSession,
  plans: readonly PlanItem[],
  signIn: SignIn,
): SpawnArgs[] {
  // Whoever approves a scope does not say again how it was to be tested.
  const { layout } = latestScope(runtime.turn.messages).card?.data ?? {};
  return plans.map(plan => {
    const task = buildChildPromptFromPlan(plan, config.platform === 'mobile');
    const { area, url: _url, focus: _focus, skip: _skip, ...approach } = plan;
    return {
      ...approach,
      type: 'explorer',
      label: area.trim() || 'Explorer',
      scope: task.scope,
      layout,
      prompt: [task.prompt, describeSignInMethod(signIn, plan)].filter(Boolean).join('\n\n'),
    };
  });
}

/** One planned area as a child's task and scope. */
export function buildChildPromptFromPlan(
  plan: PlanItem,
  isMobile: boolean,
): { prompt: string; scope: string[] } {
  const { url } = plan;
  const area = plan.area?.trim() || 'target area';
  const goals = plan.focus?.length ? `\n\nFocus on:\n${plan.focus.map(goal => `- ${goal}`).join('\n')}` : '';
  const skip = plan.skip?.trim() ? `\n\nSkip: ${plan.skip.trim()}` : '';
  const task = `${goals}${skip}\n\nReport what you found, any issues encountered, and include draftTestCase + coverage in your report.`;
  if (isMobile) return { prompt: `Navigate to the ${area} screen and test it.${task}`, scope: [area] };
  const opening = url
    ? `Navigate to ${url} and test the ${area} area.`
    : `Find the ${area} area and test it.`;
  return { prompt: `${opening}${task}`, scope: broadenScopeForSignup(plan, [url || area]) };
}
