import type { FindingsIssue } from '../../contracts/checkpoints.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import { cardsOf } from '../chat/cards.ts';
import { issuesAlone } from '../findings/cardIssues.ts';
import { dismiss, resolveIfRetested } from '../findings/resolving.ts';
import type { LeadAgent } from '../lead.ts';
import { hasCalledNoDefect } from './userDecisions.ts';

export async function handleResolveIssue(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const [id, reason] = [textArgument(args.issue_id), textArgument(args.reason)];
  const resolution = await resolveIfRetested(runtime, session, id);
  if (!resolution)
    return answer({
      status: 'error',
      error: `Issue "${id}" not found. Take its id from CONFIRMED ISSUES or from the result of the agent that reported it.`,
    });
  const { issue, isRetested } = resolution;
  const { status, title } = issue;
  if (status !== 'dismissed' && !isRetested) {
    if (await hasCalledNoDefect(runtime, toReportedIssue(issue), shownIssues(runtime))) {
      await dismiss(runtime, session, issue);
      return answer({ status: 'dismissed', title });
    }
    return answer({
      status: 'error',
      error: `"${title}" stays open: no test since it was found has shown that it is gone. Send an agent to ${issue.url || 'its place'} to repeat its steps. Only the user can call it no defect: ask, if that may have been said of another one.`,
    });
  }
  runtime.log('info', 'QAModel', 'Issue resolved via re-test', { id, status, reason });
  return answer({ status, title });
}

/** Of the latest test, in the user's order. Nobody speaks of older ones without their name. */
function shownIssues({ turn }: LeadAgent): FindingsIssue[] {
  const [card] = cardsOf(turn.messages, 'findings').slice(-1);
  const { data, issueDecisions = {} } = card ?? {};
  const onCard = (data?.reported_issues ?? []).filter(({ carriedForward }) => !carriedForward);
  return [
    ...onCard.map(issue =>
      issueDecisions[issue.id] === 'dismissed' ? { ...issue, description: 'Dismissed already.' } : issue,
    ),
    ...issuesAlone(turn).map(({ issue }) => issue),
  ];
}
