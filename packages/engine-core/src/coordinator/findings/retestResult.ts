// A click on "Re-test issue" asks whether it is still there. The turn ends with a plain answer, whatever the model has said.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { isCalledRightAt, isOpen } from '../../issues/oneDefect.ts';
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
import { whyNotTested } from './notTested.ts';
import { readOwnWords } from './ownWords.ts';
import { knownBefore, resolveIfRetested } from './resolving.ts';
import { readOutcome } from './retestOutcome.ts';
import { fileBrokenControls, fileToldFaults } from './toldFaults.ts';

export async function tellRetestResult(runtime: LeadAgent, session: ChatSession, id: string): Promise<void> {
  const { turn } = runtime;
  await childrenEnded(turn);
  turn.signal.throwIfAborted();
  await fileBrokenControls(runtime, session);
  const issue = await findKnownIssue(runtime, session, id);
  if (!issue || asksUser(turn)) return;
  await fileToldBesides(runtime, session);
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
async function fileToldBesides(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn, baseDeps } = runtime;
  const stored = await baseDeps.issuesRepo.list(session.projectId);
  const before = new Set(knownBefore(turn, stored));
  const open = stored.filter(issue => isOpen(issue, stored));
  const { faults } = await readOwnWords(runtime, {
    ...{ request: '', notTested: [], leftOver: [], before: [], config: session.config },
    children: [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier),
    issues: open.map(issue => ({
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
      await reopen(runtime, issue);
      return ['Still there', ''];
    case 'gone':
    case 'not_met': {
      const resolution = await resolveIfRetested(runtime, session, issue.id, 'gone');
      if (!resolution) return ['Gone', ''];
      const { isRetested, issue: stored } = resolution;
      return isRetested
        ? ['Gone', RESOLVED]
        : ['Not clear yet', `The agent has not been at ${stored.url}, where it was found.`];
    }
    default:
      return ['Not clear yet', 'The agent does not say whether it has met the issue again.'];
  }
}

/** The lead agent may have called it mended before everybody was back. */
async function reopen({ baseDeps, turn }: LeadAgent, { id, stored }: KnownIssue): Promise<void> {
  if (stored?.status !== 'resolved' || (stored.resolvedAt ?? 0) < turn.startedAt) return;
  await baseDeps.issuesRepo.change(id, each => ({ ...each, status: 'confirmed', updatedAt: Date.now() }));
}

const RESOLVED = 'The issue is marked as resolved.';
