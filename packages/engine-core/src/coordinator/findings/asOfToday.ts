// A card is read as of its day, and so is one that only repeats an older result: for a plan that was changed, say.
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import type { FindingsIssue, FindingsMessageArgs, FindingsVerdict } from '../../contracts/checkpoints.ts';
import { isOfDefect } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { dedupeReportedIssues, worstFirst } from '../../issues/sameIssues.ts';
import { withDoubtNoted } from '../../issues/unweighed.ts';
import { inSentences } from '../../reading/words.ts';
import { cardsOf, decisionsOn } from '../chat/cards.ts';
import { tellStillFailing } from '../chat/runsInWords.ts';
import { readIssues, UNREAD_ISSUES } from '../chat/storedIssues.ts';
import type { LeadAgent } from '../lead.ts';
import { isOpenAndSevere } from './cardIssues.ts';
import { failingRuns } from './failingRuns.ts';
import { readApp } from './places.ts';

/**
 * Verdicts outside this set keep their recommendation and rationale below; these two can be
 * lowered.
 */
const GREEN = new Set<FindingsVerdict['recommendation']>(['ship', 'ship_with_known_risks']);
const NOBODY_TESTED = 'Nobody has tested anything since the last result.';

const isGreen = ({ recommendation }: FindingsVerdict): boolean => GREEN.has(recommendation);

/** With what was found elsewhere since. */
export async function asOfToday(
  runtime: LeadAgent,
  session: ChatSession,
  card: FindingsMessageArgs,
  /** Nobody has tested, although that was asked for. */
  isOldNews: boolean,
): Promise<FindingsMessageArgs> {
  const { reported_issues: shown = [], verdict } = card.data;
  const { stored, isUnread } = await readIssues(runtime, session.projectId);
  // Read from the findings cards among the turn's messages, so a dismissal made there keeps an
  // issue out even while the store still has it as open.
  const decisions = decisionsOn(cardsOf(runtime.turn.messages, 'findings'));
  const severe = stored.filter(issue => isOpenAndSevere(issue, stored));
  const urls = severe.map(({ url }) => url);
  const isOfApp = await readApp(runtime, session, urls);
  // Shown issues are compared through isOfDefect and not by id, so the same defect under a second
  // id is not listed twice.
  const isNews = (issue: IssueRecord) =>
    decisions[issue.id] !== 'dismissed' && isOfApp(issue.url) && !shown.some(each => isOfDefect(each, issue));
  const news = dedupeReportedIssues<FindingsIssue>(
    severe.filter(isNews).map(issue => ({ ...toReportedIssue(issue), carriedForward: true })),
  ).map(withDoubtNoted);
  // What the card had keeps its place and order; the sorting covers the additions alone.
  const reported_issues = [...shown, ...worstFirst(news)];
  const data = { ...card.data, reported_issues };
  // The news is added here too, but a verdict that is not green needs no lowering, so failing runs
  // are not looked up.
  if (!isGreen(verdict)) return { ...card, data };
  // Comes before the check for news: with nothing tested since, a green verdict turns
  // inconclusive, whether or not issues were added to the list.
  if (isOldNews) {
    const recommendation = 'inconclusive' as const;
    return { ...card, data: { ...data, verdict: { ...verdict, recommendation, rationale: NOBODY_TESTED } } };
  }
  // A concern is enough without news: if the stored issues could not be read, 'ship' still becomes
  // 'conditional_ship', and the concern goes into both the rationale and other_concerns.
  const concern = inSentences([
    isUnread && UNREAD_ISSUES,
    tellStillFailing(await failingRuns(runtime, session)),
  ]);
  if (news.length === 0 && !concern) return { ...card, data };
  const found =
    news.length > 0 && `Found elsewhere, and still open: ${news.map(({ title }) => title).join('; ')}.`;
  return {
    ...card,
    data: {
      ...data,
      verdict: {
        ...verdict,
        recommendation: 'conditional_ship',
        rationale: inSentences([verdict.rationale, found, concern]),
        ...(concern && { other_concerns: inSentences([verdict.other_concerns, concern]) }),
      },
    },
  };
}
