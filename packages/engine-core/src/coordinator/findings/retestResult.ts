// A click on "Re-test issue" asks whether it is still there. The turn ends with a plain answer, whatever the model has said.
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { isCalledRightAt, isOpen, isSettled } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { isMetAgain } from '../../issues/sameIssues.ts';
import { findKnownIssue, type KnownIssue } from '../chat/knownIssue.ts';
import { forgetResults } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { asksUser } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';
import { childrenEnded } from '../sending/background.ts';
import { putFindingsAway } from '../sending/child/findingCards.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import { emitFindingsIfMissing } from './afterLoop.ts';
import { controlBehind } from './childIssues.ts';
import { whyNotTested } from './notTested.ts';
import { readOwnWords } from './ownWords.ts';
import { decideForUser, knownBefore, resolveIfRetested } from './resolving.ts';
import { readOutcome } from './retestOutcome.ts';
import { fileBrokenControls, fileToldFaults } from './toldFaults.ts';

export async function tellRetestResult(runtime: LeadAgent, session: ChatSession, id: string): Promise<void> {
  const { turn } = runtime;
  await childrenEnded(turn);
  turn.signal.throwIfAborted();
  await fileBrokenControls(runtime, session);
  const issue = await findKnownIssue(runtime, session, id);
  if (!issue || asksUser(turn)) return;
  await fileToldBesides(runtime, session, id);
  const children = [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier);
  const found = children.flatMap(({ result }) => result?.issues ?? []);
  const known = knownBefore(turn, await runtime.baseDeps.issuesRepo.list(session.projectId));
  const others = found.filter(each => !isMetAgain(issue, each, known));
  const isMet = others.length < found.length;
  const [outcome, more] = await judge(runtime, session, { issue, isMet, children });
  // The answer is about one issue alone.
  if (others.length > 0) await emitFindingsIfMissing(runtime, session);
  await Promise.all(children.map(child => putFindingsAway(runtime, child)));
  await emitCoordinatorMessage(runtime, session, `**${outcome}:** ${issue.title}${more && `\n\n${more}`}`);
  await forgetResults(runtime, children);
}

/** "The total is right now, but nobody can pay": the plain answer has no room for that. */
async function fileToldBesides(runtime: LeadAgent, session: ChatSession, id: string): Promise<void> {
  const { turn, baseDeps } = runtime;
  const stored = await baseDeps.issuesRepo.list(session.projectId);
  const before = new Set(knownBefore(turn, stored));
  // The one that was asked about may be closed. The answer tells of it.
  const known = stored.filter(issue => isOpen(issue, stored) || issue.id === id);
  const { faults } = await readOwnWords(runtime, {
    ...{ request: '', notTested: [], leftOver: [], before: [], config: session.config },
    children: [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier),
    issues: known.map(issue => ({
      ...toReportedIssue(issue),
      ...(before.has(issue) && { carriedForward: true }),
    })),
    calledRight: stored.filter(issue => isCalledRightAt(issue, [session.config.initialUrl])),
  });
  await fileToldFaults(runtime, session, faults);
}

type Answer = [outcome: 'Still there' | 'Gone' | 'Not clear yet', more: string];

async function judge(
  runtime: LeadAgent,
  session: ChatSession,
  { issue, isMet, children }: { issue: KnownIssue; isMet: boolean; children: readonly ChildState[] },
): Promise<Answer> {
  if (!isMet && !children.some(hasTested)) {
    const last = children.at(-1);
    return ['Not clear yet', last ? whyNotTested(last) : 'No agent has tested it again.'];
  }
  switch (isMet ? 'there' : await readOutcome(runtime, issue, children)) {
    case 'there':
      return ['Still there', (await reopen(runtime, session, issue)) ? REOPENED : ''];
    case 'gone':
    case 'not_met': {
      const resolution = await resolveIfRetested(runtime, session, issue.id, 'gone');
      if (!resolution) return ['Gone', ''];
      const { isRetested, issue: stored } = resolution;
      return isRetested ? ['Gone', RESOLVED] : ['Not clear yet', tellWhatIsMissing(stored)];
    }
    default:
      return ['Not clear yet', 'The agent does not say whether it has met the issue again.'];
  }
}

function tellWhatIsMissing(issue: IssueRecord): string {
  const control = controlBehind(issue);
  const { url } = issue;
  return control
    ? `Nobody has looked: it shows when "${control}" is used${url && ` at ${url}`}, and no agent has done that.`
    : `Nobody has looked: no agent has opened ${url || 'its page'}, where it was found.`;
}

/**
 * The lead agent may have called it mended before everybody was back. And who has one tested that was closed long ago wants it
 * to count if it is there.
 */
async function reopen(runtime: LeadAgent, session: ChatSession, { stored }: KnownIssue): Promise<boolean> {
  if (!stored || !isSettled(stored)) return false;
  await decideForUser(runtime, session, stored, 'confirmed');
  return true;
}

const REOPENED = 'The issue is open again.';
const RESOLVED = 'The issue is marked as resolved.';
