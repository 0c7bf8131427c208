// What came of the latest test, as things stand now: a card tells of its own day, and since then its issues may have been
// dismissed, deleted or mended, here or anywhere else.
import type { ChatMessage, IssueRecord } from '@zorvanta/shared-types';
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import { isCalledRight, isOfDefect, settlesSighting } from '../../issues/oneDefect.ts';
import { inSentences } from '../../reading/words.ts';
import { cardsOf, issuesOnCards } from '../chat/cards.ts';
import { deletedIssues } from '../chat/deletedIssues.ts';
import { tellGone } from '../chat/issuesInWords.ts';
import { buildRecentAnswerContext, buildRecentAnswerFallback } from '../chat/latestResult.ts';
import type { LeadAgent } from '../lead.ts';

export interface CurrentResult {
  forUser?: string;
  forModel?: string;
}

/** `stored` are all issues of the project. */
export async function currentResult(
  runtime: LeadAgent,
  stored: readonly IssueRecord[],
): Promise<CurrentResult> {
  const deleted = await deletedIssues(runtime, issuesOnCards(runtime.turn), stored);
  const mended: string[] = [];
  const asOfNow = (message: ChatMessage): ChatMessage => {
    const [card] = cardsOf([message], 'findings');
    if (!card) return message;
    const issueDecisions: FindingsMessageArgs['issueDecisions'] = { ...card.issueDecisions };
    for (const issue of card.data.reported_issues ?? []) {
      const settled = stored.find(
        each => settlesSighting(each, message.timestamp) && isOfDefect(issue, each),
      );
      if (deleted.has(issue.id) || (settled && isCalledRight(settled)))
        issueDecisions[issue.id] = 'dismissed';
      else if (settled) mended.push(issue.title);
    }
    return { ...message, actionArgs: { ...message.actionArgs, issueDecisions } };
  };
  const { messages } = runtime.turn;
  const cards = messages.filter(({ actionName }) => actionName === 'present_checkpoint');
  // What a single agent reports is a part of a result, or of a re-test.
  const latest = cards.length > 0 ? cards.slice(-1).map(asOfNow) : messages;
  // To repeat the steps of one defect is no test of its area, which the card may call untested.
  const gone = mended.length > 0 && `This has changed since that test. ${tellGone(mended)}`;
  const withGone = (told: string | undefined) => told && inSentences([told, gone]);
  return {
    forUser: withGone(buildRecentAnswerFallback(latest)),
    forModel: withGone(buildRecentAnswerContext(latest)),
  };
}
