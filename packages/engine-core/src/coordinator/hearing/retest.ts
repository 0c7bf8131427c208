import type { ChatSession } from '@zorvanta/shared-types';
import { describeCuration } from '../conversation/grounding.ts';
import type { LeadAgent } from '../lead.ts';
import type { Incoming, Wish } from './wish.ts';

/** The button at an issue asks whether it is still there. */
export async function retest({ runtime, session, text }: Incoming): Promise<Wish | undefined> {
  if (!/^\[retest:\S+\]/.test(text)) return undefined;
  const issue = await describeIssueToRetest(runtime, session, text);
  return { kind: 'task', notes: [describeCuration(runtime), issue] };
}

const RETEST = /^\[retest:([^\]]+)\]/;

/** What the user's request for a re-test leaves out: how the issue came about. Empty for an unknown issue. */
async function describeIssueToRetest(
  { baseDeps: { issuesRepo } }: LeadAgent,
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
