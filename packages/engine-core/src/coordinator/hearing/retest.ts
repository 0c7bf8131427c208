import type { ChatSession } from '@zorvanta/shared-types';
import { findKnownIssue } from '../chat/knownIssue.ts';
import { describeCuration } from '../conversation/grounding.ts';
import type { LeadAgent } from '../lead.ts';
import { foundInSize } from './foundInSize.ts';
import type { Incoming, Wish } from './wish.ts';

const RETEST = /^\[retest:(\S+)\]/;

/** The button at an issue asks whether it is still there. */
export async function retest({ runtime, turn, session, text }: Incoming): Promise<Wish | undefined> {
  const [, issueId] = RETEST.exec(text) ?? [];
  if (!issueId) return undefined;
  turn.retested = issueId;
  // Where it was found.
  turn.isPlaceUnclear = false;
  turn.layout = foundInSize(turn, issueId);
  const issue = await describeIssueToRetest(runtime, session, issueId);
  return { kind: 'retest', issueId, notes: [describeCuration(runtime), issue] };
}

/** What the user's request for a re-test leaves out: how the issue came about. Empty for an unknown issue. */
async function describeIssueToRetest(runtime: LeadAgent, session: ChatSession, id: string): Promise<string> {
  const issue = await findKnownIssue(runtime, session, id);
  if (!issue) return '';
  const { title, description, repro_steps, stored } = issue;
  return [
    `Issue: ${title}`,
    description,
    stored?.url && `Address: ${stored.url}`,
    'Steps:',
    ...repro_steps.map(step => `- ${step}`),
  ]
    .filter(Boolean)
    .join('\n');
}
