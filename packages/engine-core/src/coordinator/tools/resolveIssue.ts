import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';

export async function handleResolveIssue(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const { issuesRepo } = runtime.baseDeps;
  const [id, reason] = [textArgument(args.issue_id), textArgument(args.reason)];
  const known = (await issuesRepo.list(session.projectId)).find(each => each.id === id);
  const now = Date.now();
  const issue =
    known &&
    (await issuesRepo.change(id, stored => ({
      ...stored,
      // Agents never report a dismissed one again. What was mended may break once more, whoever had confirmed it.
      status: stored.status === 'dismissed' ? 'dismissed' : 'resolved',
      resolvedAt: now,
      updatedAt: now,
    })));
  if (!issue)
    return answer({
      status: 'error',
      error: `Issue "${id}" not found. Take its id from CONFIRMED ISSUES or from the result of the agent that reported it.`,
    });
  const { status, title } = issue;
  runtime.log('info', 'QAModel', 'Issue resolved via re-test', { id, before: known.status, status, reason });
  return answer({ status, title });
}
