/*
 * Closes an issue when the model says that a re-test passed, and puts into words what is stored of
 * an issue that is to be tested again. Both ways start by finding the id among the issues of the
 * session's own project. The first then writes to the store, while the second only reads.
 */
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
  // `change` is given an id and no project, so this lookup is what keeps an id from another
  // project from being changed.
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

/**
 * Has to open the message: "[retest:abc] please" gives "abc", while the same marker further on is
 * ignored.
 */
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
  // An empty description or address drops out of the text, but "Steps:" stays even when no steps
  // follow.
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
