import { tellAccount } from '../../issues/seenAs.ts';
import { findKnownIssue, type KnownIssue } from '../chat/knownIssue.ts';
import { describeCuration } from '../conversation/grounding.ts';
import { layoutToSee } from './foundInSize.ts';
import type { Incoming, Wish } from './wish.ts';

/** The issue of which a click on its button asks whether it is still there. */
export const issueToRetest = (text: string): string | undefined => /^\[retest:(\S+)\]/.exec(text)?.[1];

export async function retest({ runtime, turn, session, text }: Incoming): Promise<Wish | undefined> {
  const issueId = issueToRetest(text);
  if (!issueId) return undefined;
  turn.retested = issueId;
  // Where it was found.
  turn.isPlaceUnclear = false;
  const issue = await findKnownIssue(runtime, session, issueId);
  turn.layout = issue && layoutToSee(issue, session.config);
  turn.isAsGuest = issue?.evidence?.account === '';
  const notes = [describeCuration(runtime), issue ? describeIssueToRetest(issue) : ''];
  return { kind: 'retest', issueId, notes };
}

/** What the user's request for a re-test leaves out: how the issue came about. */
const describeIssueToRetest = ({ title, description, repro_steps, stored, evidence }: KnownIssue): string =>
  [
    `Issue: ${title}`,
    description,
    stored?.url && `Address: ${stored.url}`,
    evidence?.account !== undefined && `Seen ${tellAccount(evidence.account)}: test it so again.`,
    'Steps:',
    ...repro_steps.map(step => `- ${step}`),
  ]
    .filter(Boolean)
    .join('\n');
