// A click on "Re-test issue" asks whether it is still there. The turn ends with a plain answer, whatever the model has said.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { issuesLikelyDuplicate } from '../../issues/sameIssues.ts';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { findKnownIssue, type KnownIssue } from '../chat/knownIssue.ts';
import { forgetResults } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { asksUser } from '../conversation/openConversation.ts';
import { askForLabel } from '../hearing/label.ts';
import type { LeadAgent } from '../lead.ts';
import { childrenEnded } from '../sending/background.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import { emitFindingsIfMissing } from './afterLoop.ts';
import { childControlMalfunctionIssuesFromExplorerResult } from './childIssues.ts';
import { whyNotTested } from './notTested.ts';
import { resolveIfRetested } from './resolving.ts';

export async function tellRetestResult(runtime: LeadAgent, session: ChatSession, id: string): Promise<void> {
  const { turn } = runtime;
  await childrenEnded(turn);
  turn.signal.throwIfAborted();
  const issue = await findKnownIssue(runtime, session, id);
  if (!issue || asksUser(turn)) return;
  const children = [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier);
  const [outcome, more] = await judge(runtime, session, issue, children);
  // The answer is about one issue alone.
  if (children.some(child => hasMetOthers(child, issue))) await emitFindingsIfMissing(runtime, session);
  await emitCoordinatorMessage(runtime, session, `**${outcome}:** ${issue.title}${more && `\n\n${more}`}`);
  await forgetResults(runtime, children);
}

type Answer = [outcome: 'Still there' | 'Gone' | 'Not clear yet', more: string];

async function judge(
  runtime: LeadAgent,
  session: ChatSession,
  issue: KnownIssue,
  children: readonly ChildState[],
): Promise<Answer> {
  const { startedAt } = runtime.turn;
  if (children.some(child => hasMet(child, issue))) return ['Still there', ''];
  const { status, resolvedAt = 0 } = issue.stored ?? {};
  if (status === 'resolved' && resolvedAt >= startedAt) return ['Gone', RESOLVED];
  if (!children.some(hasTested)) {
    const last = children.at(-1);
    return ['Not clear yet', last ? whyNotTested(last) : 'No agent has tested it again.'];
  }
  switch (await readOutcome(runtime, issue, children)) {
    case 'there':
      return ['Still there', ''];
    case 'gone': {
      const resolution = await resolveIfRetested(runtime, session, issue.id);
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

const RESOLVED = 'The issue is marked as resolved.';

const metBy = ({ label, result }: ChildState): ReportedIssue[] =>
  result ? [...result.issues, ...childControlMalfunctionIssuesFromExplorerResult(label, result)] : [];

const hasMet = (child: ChildState, issue: ReportedIssue): boolean =>
  metBy(child).some(found => issuesLikelyDuplicate(issue, found));

const hasMetOthers = (child: ChildState, issue: ReportedIssue): boolean =>
  metBy(child).some(found => !issuesLikelyDuplicate(issue, found));

type Outcome = 'there' | 'gone' | 'unclear';
const OUTCOMES: Record<string, Outcome> = { STILL_THERE: 'there', GONE: 'gone', UNCLEAR: 'unclear' };

const QUESTION = `Agents have repeated the steps of a known defect of an app. Read what they tell, and answer with one token:
STILL_THERE: they have met the defect again.
GONE: they have repeated its steps, and the app did what it should.
UNCLEAR: they did not get that far, or do not say.`;

const MOST_CHARS = 2000;

/** Agents seldom file again what is known already. */
async function readOutcome(
  runtime: LeadAgent,
  { title, description }: ReportedIssue,
  children: readonly ChildState[],
): Promise<Outcome | undefined> {
  const told = children.flatMap(({ result, run }) => (result ?? run)?.summary ?? []);
  const prompt = [
    `The defect: ${quoteForModel(`${title}. ${description}`, MOST_CHARS)}`,
    ...told.map(summary => `An agent tells: ${quoteForModel(summary, MOST_CHARS)}`),
  ].join('\n\n');
  const question = { system: QUESTION, prompt, timeoutMs: 30_000 };
  return (await askForLabel(runtime, 'readRetest', question, OUTCOMES))?.label;
}
