// A click on "Re-test issue" asks whether it is still there. The turn ends with a plain answer, whatever the model has said.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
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
import { hasGoneOnFrom } from '../sending/child/stitchPlan.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import { emitFindingsIfMissing } from './afterLoop.ts';
import { whyNotTested } from './notTested.ts';
import { knownBefore, tellWhatIsMissing } from './outcomeSince.ts';
import { readOwnWords } from './ownWords.ts';
import { decideForUser, resolveIfRetested } from './resolving.ts';
import { fileBrokenControls, fileToldFaults } from './toldFaults.ts';

export async function tellRetestResult(runtime: LeadAgent, session: ChatSession, id: string): Promise<void> {
  const { turn } = runtime;
  await childrenEnded(turn);
  turn.signal.throwIfAborted();
  await fileBrokenControls(runtime, session);
  const issue = await findKnownIssue(runtime, session, id);
  if (!issue || asksUser(turn)) return;
  const own = await takeLastWord(runtime);
  await fileToldBesides(runtime, session, id);
  const all = [...turn.childStates.values()];
  const fresh = all.filter(({ isEarlier }) => !isEarlier);
  // Whoever had to ask the user something first has found its part of it.
  const children = all.filter(child => !child.isEarlier || fresh.some(next => hasGoneOnFrom(next, child)));
  const found = children.flatMap(({ result }) => result?.issues ?? []);
  const known = knownBefore(turn, await runtime.baseDeps.issuesRepo.list(session.projectId));
  const others = found.filter(each => !isMetAgain(issue, each, known));
  const isMet = others.length < found.length;
  const [outcome, more] = await judge(runtime, session, { issue, isMet, children });
  // The answer is about one issue alone.
  if (others.length > 0) await emitFindingsIfMissing(runtime, session);
  await Promise.all(children.map(child => putFindingsAway(runtime, child)));
  const answer = [`**${outcome}:** ${issue.title}`, more, own && `The lead agent's own words: ${own}`];
  await emitCoordinatorMessage(runtime, session, answer.filter(Boolean).join('\n\n'));
  await forgetResults(runtime, children);
}

/** "It works now" may be wrong, and must not stand in front of what is known. From here on it is a thought like others. */
async function takeLastWord(runtime: LeadAgent): Promise<string> {
  const { turn, baseDeps, sessionId } = runtime;
  const { id = '', text = '', actionName } = turn.lastWord ?? {};
  if (!text || actionName) return '';
  const asThought = (stored: ChatMessage): ChatMessage => ({ ...stored, role: 'system' });
  const message = await baseDeps.chatRepo.changeMessage(sessionId, id, asThought);
  if (message) runtime.emit('message:added', { sessionId, message });
  return text;
}

/** "The total is right now, but nobody can pay": the plain answer has no room for that. */
async function fileToldBesides(runtime: LeadAgent, session: ChatSession, id: string): Promise<void> {
  const { turn, baseDeps } = runtime;
  const stored = await baseDeps.issuesRepo.list(session.projectId);
  const before = new Set(knownBefore(turn, stored));
  // The one that was asked about may be closed. The answer tells of it.
  const known = stored.filter(issue => isOpen(issue, stored) || issue.id === id);
  const { faults } = await readOwnWords(runtime, {
    ...{ notTested: [], leftOver: [], before: [], config: session.config },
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
  const resolution = isMet ? undefined : await resolveIfRetested(runtime, session, issue.id);
  switch (isMet ? 'there' : resolution?.outcome) {
    case 'there':
      return ['Still there', (await reopen(runtime, issue)) ? REOPENED : ''];
    case 'gone':
    case 'not_met':
      return ['Gone', RESOLVED];
    case 'not_tried':
      return ['Not clear yet', tellWhatIsMissing(resolution!.issue)];
    default:
      return ['Not clear yet', 'The agent does not say whether it has met the issue again.'];
  }
}

/**
 * The lead agent may have called it mended before everybody was back. And who has one tested that was closed long ago wants it
 * to count if it is there.
 */
async function reopen(runtime: LeadAgent, { stored }: KnownIssue): Promise<boolean> {
  if (!stored || !isSettled(stored)) return false;
  // What a test has shown is no matter of what the user has heard.
  const confirmed = { status: 'confirmed', updatedAt: Date.now() } as const;
  await runtime.baseDeps.issuesRepo.change(stored.id, issue => ({ ...issue, ...confirmed }));
  await decideForUser(runtime, stored, 'confirmed');
  return true;
}

const REOPENED = 'The issue is open again.';
const RESOLVED = 'The issue is marked as resolved.';
