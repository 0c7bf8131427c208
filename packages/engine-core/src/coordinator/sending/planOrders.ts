// A plan becomes the call for the agent that carries it out. No model has to put it into words.
import type { ChatSession } from '@zorvanta/shared-types';
import type { PlanItem } from '../../contracts/checkpoints.ts';
import { broadenScopeForSignup } from '../../scope/navigationScope.ts';
import { latestScope } from '../chat/pendingScope.ts';
import type { LeadAgent } from '../lead.ts';
import { comparableUrl, sameHttpOrigin } from '../project/webAddresses.ts';
import { addressTypedSinceScope } from '../scoping/completeScope.ts';
import { completeControls } from '../scoping/intentRepair.ts';
import { isAlsoMeant } from '../scoping/ownSite.ts';
import { describeSignInMethod, type SignIn } from '../scoping/signIn.ts';
import { findLatestExplicitUrlOverridePlanIndex } from '../scoping/typedAddress.ts';
import type { SpawnArgs } from './order.ts';
import { inPlaceOfChat } from './planPlace.ts';

/** In the order of the plans. */
export function buildSpawnArgs(
  runtime: LeadAgent,
  session: ChatSession,
  approved: readonly PlanItem[],
  signIn: SignIn,
): SpawnArgs[] {
  const { config } = session;
  const plans = approved.map(plan =>
    isAlsoMeant(runtime, plan.url) ? plan : inPlaceOfChat(runtime, session, plan, plan.url),
  );
  const typedUrl = addressTypedSinceScope(runtime);
  // Whoever approves a scope does not say again how it was to be tested.
  const { layout } = latestScope(runtime.turn.messages).card?.data ?? {};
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
      layout,
      prompt: [task.prompt, describeSignInMethod(signIn, plan)].filter(Boolean).join('\n\n'),
    };
  });
}

// ---- In words

interface PlanPromptOptions {
  isMobile: boolean;
  /** Typed by the user after the app was explored. */
  latestExplicitUrl?: string;
  /** The typed address takes the place of the plan's own. */
  overrideWithLatestExplicitUrl?: boolean;
}

/** One planned area as a child's task and scope. */
export function buildChildPromptFromPlan(
  plan: PlanItem,
  { isMobile, latestExplicitUrl, overrideWithLatestExplicitUrl }: PlanPromptOptions,
): { prompt: string; scope: string[] } {
  const area = plan.area?.trim() || 'target area';
  const goals = plan.focus?.length ? `\n\nFocus on:\n${plan.focus.map(goal => `- ${goal}`).join('\n')}` : '';
  const skip = plan.skip?.trim() ? `\n\nSkip: ${plan.skip.trim()}` : '';
  const task = `${goals}${skip}\n\nReport what you found, any issues encountered, and include draftTestCase + coverage in your report.`;
  if (isMobile) return { prompt: `Navigate to the ${area} screen and test it.${task}`, scope: [area] };

  const isCorrected = !!latestExplicitUrl && sameHttpOrigin(plan.url, latestExplicitUrl);
  const overrides = isCorrected && overrideWithLatestExplicitUrl === true;
  const url = overrides ? latestExplicitUrl : plan.url;
  const opening = url
    ? `Navigate to ${url} and test the ${area} area.`
    : `Find the ${area} area and test it.`;
  const notice =
    isCorrected && comparableUrl(plan.url, latestExplicitUrl) !== comparableUrl(latestExplicitUrl)
      ? correctionNotice(plan.url, latestExplicitUrl, overrides)
      : '';
  return {
    prompt: `${opening}${notice}${task}`,
    scope: broadenScopeForSignup(plan, [url || area]),
  };
}

const correctionNotice = (planUrl: string, typedUrl: string, overrides: boolean): string =>
  `\n\nLatest user-supplied same-origin URL/path correction: ${typedUrl}. ${
    overrides
      ? `Start from this corrected URL instead of the earlier checkpoint URL ${planUrl}. Preserve the supplied path unless runtime evidence proves it invalid.`
      : `If ${planUrl} returns 404 or appears stale, try the supplied URL or ask a concise clarification before reporting a missing-route defect.`
  }`;
