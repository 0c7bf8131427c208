import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { textArgument } from '../../runtime/toolAnswer.ts';
import { presentFindings } from '../findings/card.ts';
import type { LeadAgent } from '../lead.ts';
import { presentPlans, presentScope, refuseCard } from '../scoping/presentScope.ts';
import { cardData, readFindingsClaims, readPlanClaims, readScopeClaims } from './cardArguments.ts';

export async function handleCheckpoint(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const title = textArgument(args.title);
  const data = cardData(args);
  switch (textArgument(args.type).toLowerCase()) {
    case 'scope':
      return presentScope(runtime, session, title, readScopeClaims(data));
    case 'plan':
      return presentPlans(runtime, session, title, readPlanClaims(data));
    case 'findings':
      return presentFindings(runtime, session, title, readFindingsClaims(data));
    default:
      return refuseCard('`type` has to be "scope", "plan" or "findings".');
  }
}
