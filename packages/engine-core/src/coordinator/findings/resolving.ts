// Whether an issue is gone. Pages call their defects intended, so only a later test can tell.
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import { issueFromCard } from '../../issues/issueFromCard.ts';
import { copiesToChange, isDoubt, isOpen, isSettled } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { isSevere } from '../../issues/sameIssues.ts';
import { cardsOf, issuesOnCards } from '../chat/cards.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { calledFixed } from './calledFixed.ts';
import { issuesAlone } from './cardIssues.ts';
import { type Errand, knownBefore, outcomeSince, type Records, readRecords } from './outcomeSince.ts';
import type { RetestOutcome } from './retestOutcome.ts';
import { messagesOfWork } from './sameWork.ts';

interface Resolution {
  /** As it is stored now. */
  issue: IssueRecord;
  outcome: RetestOutcome;
  isRetested: boolean;
}

/** Marks the issue as resolved if a test bears that out. Nothing when there is no such issue. */
export async function resolveIfRetested(
  runtime: LeadAgent,
  session: ChatSession,
  id: string,
): Promise<Resolution | undefined> {
  const { turn } = runtime;
  const records = await readRecords(runtime, session);
  const issue = findIssue(runtime, records, id);
  if (!issue) return undefined;
  // By a click on "Re-test issue", or by a word that it is fixed.
  const errand = turn.retested === id || turn.isAfterFix ? 'this' : 'its part';
  return settle(runtime, records, issue, await outcomeSince(runtime, records, issue, errand));
}

async function settle(
  { turn, baseDeps }: LeadAgent,
  { stored }: Pick<Records, 'stored'>,
  found: IssueRecord,
  outcome: RetestOutcome,
): Promise<Resolution | undefined> {
  const { issuesRepo } = baseDeps;
  const isRetested = outcome === 'gone' || outcome === 'not_met';
  const now = Date.now();
  const close = (issue: IssueRecord): IssueRecord =>
    // Agents never report a dismissed one again. What was mended may break once more, whoever had confirmed it.
    issue.status === 'dismissed' || isRetested
      ? {
          ...issue,
          status: issue.status === 'dismissed' ? 'dismissed' : 'resolved',
          resolvedAt: now,
          updatedAt: now,
        }
      : issue;
  const isStored = stored.some(({ id }) => id === found.id);
  // The user may have deleted it meanwhile.
  const issue = isStored ? await issuesRepo.change(found.id, close) : close(found);
  if (!issue) return undefined;
  if (!isStored && isRetested) await issuesRepo.upsert(issue);
  if (isRetested && issue.status === 'resolved') {
    turn.gone.add(issue.title);
    for (const { copy, status } of copiesToChange(issue, 'resolved', stored)) {
      await issuesRepo.change(copy.id, each => ({ ...each, status, resolvedAt: now, updatedAt: now }));
    }
  }
  return { issue, outcome, isRetested };
}

/** What the user has said of it in the chat. On its cards that counts like a click, and can be taken back there. */
export async function decideForUser(
  runtime: LeadAgent,
  issue: IssueRecord,
  decision: 'dismissed' | 'confirmed',
): Promise<void> {
  const { baseDeps, sessionId, turn } = runtime;
  await baseDeps.issuesRepo.decide(issue, decision);
  const isOn = ({ data }: FindingsMessageArgs) => data.reported_issues?.some(({ id }) => id === issue.id);
  for (const card of turn.messages.filter(message => cardsOf([message], 'findings').some(isOn))) {
    const message = await baseDeps.chatRepo.changeMessage(sessionId, card.id, ({ actionArgs, ...stored }) => {
      const { issueDecisions } = actionArgs as unknown as FindingsMessageArgs;
      return {
        ...stored,
        actionArgs: { ...actionArgs, issueDecisions: { ...issueDecisions, [issue.id]: decision } },
      };
    });
    if (!message) continue;
    // A card that follows in this turn repeats what stands there.
    card.actionArgs = message.actionArgs;
    runtime.emit('message:added', { sessionId, message });
  }
}

interface SecondLook {
  /** Titles of all that is gone. */
  gone: string[];
  /** Ids of those that agents did not meet who had come for something else. Nothing is settled by that alone. */
  notMet: ReadonlySet<string>;
  /** Ids of those that the user calls fixed, and nobody has met again. */
  fixed: ReadonlySet<string>;
}

/**
 * "Test the cart again" asks for this as well, and no lead agent has to remember it. Who says that something is fixed may
 * mean what another chat has found.
 */
export async function lookAgain(runtime: LeadAgent, session: ChatSession): Promise<SecondLook> {
  const { turn } = runtime;
  const notMet = new Set<string>();
  const gone: string[] = [];
  const isNews = [...turn.childStates.values()].some(({ isEarlier }) => !isEarlier);
  if (turn.retested || (!turn.isAfterFix && (!isNews || isSeenOtherwise(turn))))
    return { gone, notMet, fixed: new Set() };
  const records = await readRecords(runtime, session);
  const { stored } = records;
  const isClosed = ({ id }: { id: string }) => stored.some(issue => issue.id === id && isSettled(issue));
  // A re-test may have left a card of its own since, which tells of nothing else. "I fixed it" means none that is closed.
  const ofWork = issuesOnCards({ messages: messagesOfWork(turn) }).filter(
    ({ issue }) => !isDoubt(issue) && !isClosed(issue),
  );
  const shown = [
    ...(cardsOf(turn.messages, 'findings').at(-1)?.data.reported_issues ?? []),
    ...[...ofWork, ...issuesAlone(turn)].map(({ issue }) => issue),
  ];
  const severe = knownBefore(turn, stored).filter(
    issue => isSevere(toReportedIssue(issue)) && isOpen(issue, stored),
  );
  // In the order in which the user reads them: "the second one is fixed".
  const known = [...new Map([...shown, ...severe].map(issue => [issue.id, issue])).values()];
  const named = await calledFixed(runtime, known);
  const fixed = new Set(named?.map(({ id }) => id));
  const open = known.filter(issue => !isClosed(issue));
  const errandFor = (id: string): Errand => {
    if (fixed.has(id)) return 'this';
    if (!named) return 'its part';
    if (!shown.some(each => each.id === id)) return 'none';
    // After "I fixed the total" the voucher is not closed as well.
    return turn.isAfterFix ? 'others' : 'its part';
  };
  const looks = open
    .flatMap(({ id }) => findIssue(runtime, records, id) ?? [])
    .map(async issue => ({
      issue,
      outcome: await outcomeSince(runtime, records, issue, errandFor(issue.id)),
    }));
  for (const { issue, outcome } of await Promise.all(looks)) {
    const { id } = issue;
    if (outcome === 'gone' || (outcome === 'not_met' && fixed.has(id))) {
      const resolution = await settle(runtime, records, issue, outcome);
      if (resolution?.issue.status === 'resolved') gone.push(resolution.issue.title);
    } else if (outcome === 'not_met') notMet.add(id);
    else if (outcome === 'there') fixed.delete(id);
  }
  return { gone: [...new Set(gone)], notMet, fixed };
}

/** What a guest does not meet may be there still for all others. */
const isSeenOtherwise = ({ asked }: CoordinatorTurn): boolean => asked.at(-1)?.seenAs !== undefined;

/** A broken control is stored only when somebody decides on it. What an agent has filed was deleted, if it is not there. */
function findIssue(
  { turn, sessionId }: LeadAgent,
  { session: { projectId }, stored }: Records,
  id: string,
): IssueRecord | undefined {
  const shown = issuesOnCards(turn).findLast(({ issue }) => issue.id === id && issue.source);
  return (
    stored.find(each => each.id === id) ??
    (shown && issueFromCard(shown.issue, { projectId, sessionId, seenAt: shown.shownAt }))
  );
}
