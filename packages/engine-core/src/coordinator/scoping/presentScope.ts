// The model lays a scope or plans before the user. What the runtime knows better is corrected before anybody sees it.
import type { ChatSession } from '@zorvanta/shared-types';
import type { PlanItem, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ToolCallResult, ToolResponse } from '../../contracts/loop.ts';
import { resultFirstDiscoveryEnabled } from '../../ground/featureFlags.ts';
import { answer, endTurnWith } from '../../runtime/toolAnswer.ts';
import { isCounterpart } from '../../scope/navigationBoundary.ts';
import { postCard } from '../chat/cards.ts';
import { isSameSite } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { completeScope } from './completeScope.ts';
import { foreignAddresses, isInLeftApp, onOwnSite } from './ownSite.ts';
import { settlePlace } from './settlePlace.ts';
import { hasTestAccount, notePlansWithoutAccount } from './signIn.ts';

export const refuseCard = (reason: string): ToolCallResult =>
  answer({ status: 'error', error: `Nothing was presented: ${reason}` });

export async function presentScope(
  runtime: LeadAgent,
  session: ChatSession,
  title: string,
  given: ScopeCheckpointData,
): Promise<ToolCallResult> {
  if (given.areas.length + given.initial_plans.length === 0) {
    return refuseCard('`data.areas` needs at least one area with its name and address.');
  }
  const urls = [...given.areas, ...given.initial_plans].map(({ url }) => url);
  // That the map knows the app at its old address does not tell where the user wants it tested.
  const elsewhere = urls.filter(url => !isSameSite(url, session.config.initialUrl));
  const unsettled = runtime.turn.isPlaceUnclear && (await settlePlace(runtime, session, elsewhere));
  if (unsettled) return refuseCard(unsettled);
  const { initialUrl = '' } = session.config;
  const foreign = await foreignAddresses(runtime, session, urls);
  const claimed = onOwnSite(given, foreign, initialUrl);
  const left = foreign.find(url => !isCounterpart(initialUrl, url) && isInLeftApp(runtime, session, url));
  if (left) {
    return refuseCard(`${left} is in another app than the user wants tested (${initialUrl}).`);
  }
  const { chat, turn } = runtime;
  const scope = await completeScope(runtime, session, claimed);
  const isResultFirst = resultFirstDiscoveryEnabled(session);
  // Also on autopilot some users want to see first what will be tested.
  const isRunAtOnce = isResultFirst && turn.scopeRun !== 'closed';
  const isAutopilot = !isResultFirst && session.config.autoApprove === true;
  await postCard(runtime, {
    type: 'scope',
    title,
    data: scope,
    ...((isRunAtOnce || isAutopilot) && { autoApproved: true }),
    ...(isRunAtOnce && { autoRunActive: true }),
  });
  // An approval may narrow it down, and the card has to stay as it was shown.
  chat.pendingScope = structuredClone(scope);
  chat.scopeCheckpointPresented = true;
  if (isRunAtOnce) turn.scopeRun = 'due';
  const isAsWritten = JSON.stringify(contentOf(scope)) === JSON.stringify(contentOf(claimed));
  const approved = isAsWritten ? {} : contentOf(scope);
  return isAutopilot ? goOn('scope', approved) : endTurnWith({ status: 'awaiting_curation', ...approved });
}

/** The model is told of it only where that is not what it wrote. */
const contentOf = ({ areas, initial_plans }: ScopeCheckpointData) => ({
  approved_areas: areas,
  approved_plans: initial_plans,
});

export async function presentPlans(
  runtime: LeadAgent,
  session: ChatSession,
  title: string,
  claimed: readonly PlanItem[],
): Promise<ToolCallResult> {
  if (claimed.length === 0)
    return refuseCard('`data.plans` needs at least one plan with its area and focus.');
  const scope = runtime.chat.pendingScope;
  const lacksAccount = scope !== undefined && (await hasTestAccount(runtime, session)) === false;
  const plans = lacksAccount ? notePlansWithoutAccount(claimed, scope) : [...claimed];
  const isAutopilot = session.config.autoApprove === true;
  await postCard(runtime, {
    type: 'plan',
    title,
    data: { plans },
    ...(isAutopilot && { autoApproved: true }),
  });
  return isAutopilot ? goOn('plan', {}) : endTurnWith({ status: 'awaiting_curation' });
}

/** Nobody is there to approve it. */
const goOn = (type: string, details: ToolResponse): ToolCallResult =>
  answer({
    status: 'auto_approved',
    type,
    message: 'Checkpoint auto-approved (autopilot mode). Continue immediately.',
    ...details,
  });
