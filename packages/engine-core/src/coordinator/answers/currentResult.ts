// What came of the latest test, as things stand now: a card tells of its own day, and since then its issues may have been
// dismissed, deleted or mended, here or anywhere else.
import type { ChatMessage, IssueRecord } from '@zorvanta/shared-types';
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { isCalledRight, isOfDefect, isOpen, settledSince } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { dedupeReportedIssues, worstFirst } from '../../issues/sameIssues.ts';
import { currentDate, dayOf } from '../../reading/currentDate.ts';
import { inSentences } from '../../reading/words.ts';
import { cardsOf, issuesOnCards } from '../chat/cards.ts';
import { deletedIssues } from '../chat/deletedIssues.ts';
import { listIssues, tellGone } from '../chat/issuesInWords.ts';
import { buildRecentAnswerContext, buildRecentAnswerFallback } from '../chat/latestResult.ts';
import { tellAllPass } from '../chat/runsInWords.ts';
import type { LeadAgent } from '../lead.ts';

export interface CurrentResult {
  forUser?: string;
  forModel?: string;
}

/** A result says nothing of what was changed since, and people release what they have today. */
export const tellDay = (timestamp = Date.now(), what = 'That'): string =>
  dayOf(timestamp) === currentDate() ? '' : `${what} was on ${dayOf(timestamp)}.`;

/** `stored` are all issues of the project, and `runs` the latest ones of its plans. */
export async function currentResult(
  runtime: LeadAgent,
  stored: readonly IssueRecord[],
  runs: readonly ChildState[],
): Promise<CurrentResult> {
  const deleted = await deletedIssues(runtime, issuesOnCards(runtime.turn), stored);
  const mended: string[] = [];
  const asOfNow = (message: ChatMessage): ChatMessage => {
    const [card] = cardsOf([message], 'findings');
    if (!card) return message;
    const issueDecisions: FindingsMessageArgs['issueDecisions'] = { ...card.issueDecisions };
    for (const issue of card.data.reported_issues ?? []) {
      const settled = settledSince(issue, message.timestamp, stored);
      if (deleted.has(issue.id) || (settled && isCalledRight(settled)))
        issueDecisions[issue.id] = 'dismissed';
      else if (settled) mended.push(issue.title);
      // Taken back since, on another card.
      else if (issueDecisions[issue.id] === 'dismissed' && stored.some(({ id }) => id === issue.id))
        delete issueDecisions[issue.id];
    }
    return { ...message, actionArgs: { ...message.actionArgs, issueDecisions } };
  };
  const { messages } = runtime.turn;
  const cards = messages.filter(({ actionName }) => actionName === 'present_checkpoint');
  // What a single agent reports is a part of a result, or of a re-test.
  const latest = cards.length > 0 ? cards.slice(-1).map(asOfNow) : messages;
  // To repeat the steps of one defect is no test of its area, which the card may call untested.
  const gone = mended.length > 0 && tellGone(mended);
  const day = tellDay(latest.at(-1)?.timestamp);
  const opened = listIssues('Found or opened again since the latest test', openedSince(cards.at(-1), stored));
  const withNews = (told = '') => {
    const news = inSentences([gone, tellAllPass(told, runs)]);
    const changes = news && `This has changed since that test. ${news}`;
    // Its "All fine" must not come first.
    return inSentences([told && opened, told, told && day, changes]) || undefined;
  };
  return {
    forUser: withNews(buildRecentAnswerFallback(latest)),
    forModel: withNews(buildRecentAnswerContext(latest)),
  };
}

/** By whatever chat, or because the user calls it a defect after all. To confirm what was known is no news. */
function openedSince(card: ChatMessage | undefined, stored: readonly IssueRecord[]): ReportedIssue[] {
  const [findings] = card ? cardsOf([card], 'findings') : [];
  if (!card || !findings) return [];
  const { reported_issues: shown = [] } = findings.data;
  const openSince = ({ createdAt, updatedAt, resolvedAt, dismissedAt, evidence }: IssueRecord) =>
    resolvedAt || dismissedAt ? updatedAt : Math.max(createdAt, evidence?.capturedAt ?? 0);
  const isNews = (issue: IssueRecord) =>
    openSince(issue) > card.timestamp &&
    isOpen(issue, stored) &&
    !shown.some(each => isOfDefect(each, issue));
  return worstFirst(dedupeReportedIssues(stored.filter(isNews).map(toReportedIssue)));
}
