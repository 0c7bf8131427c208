/*
 * Shows the user a card of one of three types: a scope, plans, or findings. The arguments are read
 * once into title and data, and each type has its own reader and presenter. Only findings take a
 * longer way: their draft steps get files and checks, torn drafts are refused, and the turn is
 * marked as changed before the card is presented.
 */
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { withOwnChecks } from '../../plans/planCriteria.ts';
import { durableFileAssetsFromAttachments, filesOf, findNamedFiles } from '../../plans/planFileAssets.ts';
import { textArgument } from '../../runtime/toolAnswer.ts';
import { presentFindings } from '../findings/card.ts';
import type { FindingsClaims } from '../findings/claims.ts';
import { draftedSteps } from '../findings/drafts.ts';
import type { LeadAgent } from '../lead.ts';
import { presentPlans, presentScope, refuseCard } from '../scoping/presentScope.ts';
import { cardData, readFindingsClaims, readPlanClaims, readScopeClaims } from './cardArguments.ts';
import { refuseTornDrafts } from './tornPlans.ts';

export async function handleCheckpoint(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const title = textArgument(args.title);
  const data = cardData(args);
  // Compared in lower case, so "Plan" works as well as "plan".
  switch (textArgument(args.type).toLowerCase()) {
    case 'scope':
      return presentScope(runtime, session, title, readScopeClaims(data));
    case 'plan':
      return presentPlans(runtime, session, title, readPlanClaims(data));
    case 'findings': {
      // Must come before the check for torn drafts, which then sees the drafts as they would be
      // presented.
      const claims = withKnownFiles(runtime, readFindingsClaims(data));
      const torn = await refuseTornDrafts(runtime, claims);
      if (torn) return refuseCard(torn);
      // Comes after the refusal, so a refused card marks nothing. `||=` keeps a mark that an
      // earlier call has set, even if this card has no drafts.
      runtime.turn.hasChangedRecords ||= claims.areas.some(({ draft_steps = [] }) => draft_steps.length > 0);
      return presentFindings(runtime, session, title, claims);
    }
    default:
      return refuseCard('`type` has to be "scope", "plan" or "findings".');
  }
}

/** Those of agents' drafts, and of the user. */
function withKnownFiles({ turn, chat }: LeadAgent, claims: FindingsClaims): FindingsClaims {
  const attached = durableFileAssetsFromAttachments([...chat.earlierAttachments, ...chat.attachments]);
  const known = [...filesOf(draftedSteps(turn)), ...attached];
  // Builds new areas and leaves the given claims alone. An area without drafts comes out with an
  // empty list.
  const areas = claims.areas.map(({ draft_steps = [], ...area }) => ({
    ...area,
    draft_steps: findNamedFiles(draft_steps, known).flatMap(withOwnChecks),
  }));
  return { ...claims, areas };
}
