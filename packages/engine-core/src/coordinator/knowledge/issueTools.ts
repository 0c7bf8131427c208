import type { ChatSession } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';

export async function handleResolveIssue(
  runtime: CoordinatorRuntime,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const { issuesRepo } = runtime.baseDeps;
  const [id, reason] = [textArgument(args.issue_id), textArgument(args.reason)];
  const issue = (await issuesRepo.list(session.projectId)).find(each => each.id === id);
  if (!issue)
    return answer({
      status: 'error',
      error: `Issue "${id}" not found. Take its id from CONFIRMED ISSUES or from the result of the agent that reported it.`,
    });
  // Agents never report a dismissed one again. What was mended may break once more, whoever had confirmed it.
  const status = issue.status === 'dismissed' ? 'dismissed' : 'resolved';
  const now = Date.now();
  await issuesRepo.upsert({ ...issue, status, resolvedAt: now, updatedAt: now });
  runtime.log('info', 'QAModel', 'Issue resolved via re-test', { id, before: issue.status, status, reason });
  return answer({ status, title: issue.title });
}

const RETEST = /^\[retest:([^\]]+)\]/;

/** What the user's request for a re-test leaves out: how the issue came about. Empty for an unknown issue. */
export async function describeIssueToRetest(
  { baseDeps: { issuesRepo } }: CoordinatorRuntime,
  { projectId }: Pick<ChatSession, 'projectId'>,
  text: string,
): Promise<string> {
  const id = RETEST.exec(text)?.[1]?.trim();
  const issue = id && (await issuesRepo.list(projectId)).find(each => each.id === id);
  if (!issue) return '';
  const { title, description, url, reproSteps } = issue;
  return [
    `Issue: ${title}`,
    description,
    url && `Address: ${url}`,
    'Steps:',
    ...reproSteps.map(step => `- ${step}`),
  ]
    .filter(Boolean)
    .join('\n');
}
