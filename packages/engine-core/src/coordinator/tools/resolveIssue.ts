/*
 * Answers the model's call about one issue: dismissed or confirmed on the user's word, or settled
 * by a re-test. The id or title it gives is first matched against the stored issues, and several
 * matches end the call before anything is decided. `is_defect` then sends the call to the
 * reopening path. Otherwise a re-test counts first, and the user's own words count only where no
 * re-test did. Decisions of the user are written through `decideForUser`, and its failure becomes
 * an error answer that leads back to the user.
 */
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import type { FindingsIssue } from '../../contracts/checkpoints.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { messageOf } from '../../errors/errorText.ts';
import { isSettled, isTakenBack } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { dedupeReportedIssues, haveSameTitle } from '../../issues/sameIssues.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import { cardsOf } from '../chat/cards.ts';
import { latestRuns } from '../chat/runsElsewhere.ts';
import { tellOutdated } from '../chat/runsInWords.ts';
import { issuesAlone } from '../findings/cardIssues.ts';
import { tellWhatIsMissing } from '../findings/outcomeSince.ts';
import { decideForUser, resolveIfRetested } from '../findings/resolving.ts';
import type { LeadAgent } from '../lead.ts';
import { hasCalledNoDefect } from './userDecisions.ts';

export async function handleResolveIssue(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const reason = textArgument(args.reason);
  const isDefect = args.is_defect === true;
  const named = textArgument(args.issue_id);
  // `isDefect` also picks where a title is looked up: among settled issues when one is to be
  // reopened, among open ones when one is to be closed.
  const [issueNamed, ...others] = await findNamed(runtime, session, named, isDefect);
  if (issueNamed && others.length > 0) return severalNamed([issueNamed, ...others]);
  // A card may hold what is not stored.
  const id = issueNamed?.id ?? named;
  // Comes before the re-test guard, so the user can reopen even the issue that `turn.retested`
  // names.
  if (isDefect) return reopen(runtime, session, id);
  // A judge that is asked twice may answer twice.
  if (runtime.turn.retested === id) return answer({ status: 'noted', instruction: DECIDED_AT_THE_END });
  const resolution = await resolveIfRetested(runtime, session, id);
  if (!resolution) return notFound(id);
  const { issue, outcome, isRetested } = resolution;
  const { status, title } = issue;
  // An issue that is neither dismissed nor re-tested can be closed here only by what the user
  // said.
  if (status !== 'dismissed' && !isRetested) {
    if (await hasCalledNoDefect(runtime, toReportedIssue(issue), shownIssues(runtime))) {
      const refusal = await refusalOfDecision(runtime, issue, 'dismissed');
      if (refusal) return refusal;
      const tellUser = tellOutdated(await latestRuns(runtime, session));
      return answer({ status: 'dismissed', title, ...(tellUser && { tellUser }) });
    }
    // Shadows the model's `reason`, which goes only into the log line below.
    const reason =
      outcome === 'not_tried'
        ? tellWhatIsMissing(issue)
        : 'No test since it was found has shown that it is gone.';
    return answer({
      status: 'error',
      error: `"${title}" stays open. ${reason} Send an agent to ${issue.url || 'its place'} to repeat its steps. Only the user can call it no defect: ask, if that may have been said of another one.`,
    });
  }
  runtime.log('info', 'QAModel', 'Issue resolved via re-test', { id, status, reason });
  return answer({ status, title });
}

const DECIDED_AT_THE_END =
  'Whether it is gone is decided when you are done, by what your agents have done and told.';

const notFound = (id: string): ToolCallResult =>
  answer({
    status: 'error',
    error: `Issue "${id}" not found. Take its id from CONFIRMED ISSUES or from the result of the agent that reported it, or its title as the user has read it.`,
  });

const severalNamed = (issues: readonly ReportedIssue[]): ToolCallResult =>
  answer({
    status: 'error',
    error: `Several issues have that title. Give the id of the one that the user means: ${issues.map(({ id, url, description }) => `${id} (${url}: ${description})`).join('; ')}`,
  });

/**
 * Of what other chats have found, and nobody has judged, the user has read the title alone. Several are of several pages, and
 * the model has to say which one the user means.
 */
async function findNamed(
  { baseDeps }: LeadAgent,
  { projectId }: ChatSession,
  named: string,
  isClosed: boolean,
): Promise<ReportedIssue[]> {
  const stored = await baseDeps.issuesRepo.list(projectId);
  // An exact id beats every title, and it matches whatever state the issue is in. The filters
  // below apply to titles alone.
  const known = stored.find(({ id }) => id === named);
  const namesakes = stored.filter(
    issue => haveSameTitle(issue, { title: named }) && !isTakenBack(issue) && isSettled(issue) === isClosed,
  );
  // Records that count as the same issue collapse into one here, so the model is asked to choose
  // only between different ones.
  return dedupeReportedIssues((known ? [known] : namesakes).map(toReportedIssue));
}

/** Agents keep quiet about what was dismissed, so the user's word has to be enough. */
async function reopen(runtime: LeadAgent, session: ChatSession, id: string): Promise<ToolCallResult> {
  // An id that stands only on a card has no record here and ends as not found.
  const issue = (await runtime.baseDeps.issuesRepo.list(session.projectId)).find(each => each.id === id);
  if (!issue) return notFound(id);
  return (
    (await refusalOfDecision(runtime, issue, 'confirmed')) ??
    answer({ status: 'confirmed', title: issue.title })
  );
}

/** Others decide on the same issues. The user hears of that first, and may still decide. */
async function refusalOfDecision(
  runtime: LeadAgent,
  issue: IssueRecord,
  decision: 'dismissed' | 'confirmed',
): Promise<ToolCallResult | undefined> {
  try {
    // Returning undefined means that the decision was stored. A throw becomes the answer, so
    // callers can return whatever they get back.
    await decideForUser(runtime, issue, decision);
    return undefined;
  } catch (error) {
    const reason = messageOf(error);
    return answer({
      status: 'error',
      error: `"${issue.title}" stays as it is. ${reason} Tell the user with ask_user, by this title, and call this again only if they still want it then.`,
    });
  }
}

/** Of the latest test, in the user's order. Nobody speaks of older ones without their name. */
function shownIssues({ turn }: LeadAgent): FindingsIssue[] {
  // Without a findings card, `card` is undefined and the defaults leave only the issues from
  // `issuesAlone`.
  const [card] = cardsOf(turn.messages, 'findings').slice(-1);
  const { data, issueDecisions = {} } = card ?? {};
  const onCard = (data?.reported_issues ?? []).filter(({ carriedForward }) => !carriedForward);
  // A dismissed issue keeps its place with another description. Dropping it would shift the
  // others, and "the second one" would then mean the wrong issue.
  return [
    ...onCard.map(issue =>
      issueDecisions[issue.id] === 'dismissed' ? { ...issue, description: 'Dismissed already.' } : issue,
    ),
    ...issuesAlone(turn).map(({ issue }) => issue),
  ];
}
