// The issues on a findings card: everything that speaks against the app or against the agents' own results.
import type { IssueRecord } from '@zorvanta/shared-types';
import type { FindingsIssue, FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import { isDoubt, isOfDefect, isSettled, wasSettledSince } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { dedupeReportedIssues, isSameDefect, isSevere, pageOf, worstFirst } from '../../issues/sameIssues.ts';
import { withDoubtNoted } from '../../issues/unweighed.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { cardsOf, issuesOnCards } from '../chat/cards.ts';
import { hasAnyTokenMatch } from '../project/areaNames.ts';
import { findingOf, isFinding } from '../sending/child/findingCards.ts';
import { decisiveChildren } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { isOfOtherTask, testersOf } from './areas.ts';
import {
  childControlMalfunctionIssuesFromExplorerResult,
  loopBlockRiskIssues,
  verificationConflictIssues,
} from './childIssues.ts';

interface CollectedIssues {
  /** Without any of the turn's own, those of earlier tests that nobody has settled. */
  issues: FindingsIssue[];
  /** Severe ones of earlier tests that are no part of this one. People release the whole app. */
  elsewhere: FindingsIssue[];
  /** The same in other applications, which say nothing of this one. */
  inOtherApps: FindingsIssue[];
}

interface Tested {
  chatId: string;
  areaNames: readonly string[];
  /** Where the application begins. */
  appUrl: string | undefined;
}

/** `stored` are all issues of the project. */
export function collectIssues(
  turn: CoordinatorTurn,
  stored: readonly IssueRecord[],
  { chatId, areaNames, appUrl }: Tested,
): CollectedIssues {
  const confirmed = confirmedIssues(turn, stored);
  const isOpen = openIn(turn, stored);
  const found = [...foundBy(turn, stored), ...doubtsAbout(turn, chatId)]
    .map(issue => asConfirmed(issue, confirmed))
    .filter(isOpen);
  const onCards = dedupeReportedIssues(
    [...issuesOnCards(turn), ...issuesAlone(turn)]
      .filter(({ issue, shownAt }) => isOpen(issue) && !isSettledElsewhere(issue, shownAt, stored))
      .map(({ issue }) => asConfirmed(issue, confirmed)),
  );
  // Of other chats the blockers will do: the rest stands in the list of issues.
  const ofOthers = stored
    .filter(isConfirmed)
    .map(toSeenIssue)
    .filter(issue => isSevere(issue) && !onCards.some(shown => isSameDefect(shown, issue)));
  // Doubts about an earlier run say nothing about this one.
  const earlier = [...onCards, ...ofOthers].filter(issue => !isDoubt(issue));
  const isHere = isOfApp(turn, appUrl);
  const known = earlier
    .filter(isHere)
    .filter(({ title, description }) => hasAnyTokenMatch(`${title} ${description}`, areaNames))
    .map(issue => ({ ...issue, carriedForward: true }));
  const issues = worstFirst(found.length > 0 ? found : known)
    .map(withoutPage)
    .map(withDoubtNoted);
  const others = earlier.filter(
    issue => isSevere(issue) && !issues.some(shown => isSameDefect(shown, issue)),
  );
  const { here = [], away = [] } = Object.groupBy(others, issue => (isHere(issue) ? 'here' : 'away'));
  return { issues, elsewhere: here, inOtherApps: away };
}

// ---- What is known of them

type SeenIssue = FindingsIssue & Partial<Pick<IssueRecord, 'url'>>;

const toSeenIssue = (issue: IssueRecord): SeenIssue => ({ ...toReportedIssue(issue), url: issue.url });

/** Filed by agents whose turn broke off before there was a card: they stand in the chat by themselves. */
const issuesAlone = ({ messages }: CoordinatorTurn): { issue: SeenIssue; shownAt: number }[] =>
  messages.filter(isFinding).map(message => ({ issue: findingOf(message), shownAt: message.timestamp }));

const withoutPage = ({ url: _, ...issue }: SeenIssue): FindingsIssue => issue;

const isConfirmed = ({ status }: IssueRecord): boolean => status === 'confirmed';

/** In any chat. One that was called mended and shows again is news. */
function confirmedIssues({ messages }: CoordinatorTurn, stored: readonly IssueRecord[]): SeenIssue[] {
  const cards = cardsOf(messages, 'findings');
  const decisions = decisionsOn(cards);
  const known = new Set(stored.map(({ id }) => id));
  const onlyShown = cards
    .flatMap(({ data }) => data.reported_issues ?? [])
    .filter(({ id }) => decisions[id] === 'confirmed' && !known.has(id));
  return [...stored.filter(isConfirmed).map(toSeenIssue), ...onlyShown];
}

/** Found again, it is the one that the user has judged before, and needs no second judgement. */
function asConfirmed(issue: FindingsIssue, confirmed: readonly SeenIssue[]): SeenIssue {
  if (isDoubt(issue)) return issue;
  const known =
    confirmed.find(({ id }) => id === issue.id) ??
    confirmed.find(each => !isDoubt(each) && isSameDefect(each, issue));
  if (!known) return issue;
  // The user has looked at it.
  const { isUnweighed: _, ...evidence } = issue.evidence ?? { capturedAt: 0, actions: [] };
  return { ...issue, id: known.id, ...(issue.evidence && { evidence }) };
}

function openIn({ messages }: CoordinatorTurn, stored: readonly IssueRecord[]) {
  const decisions = decisionsOn(cardsOf(messages, 'findings'));
  const records = new Map(stored.map(issue => [issue.id, issue]));
  return ({ id }: FindingsIssue): boolean => {
    const record = records.get(id);
    if (record && isSettled(record)) return false;
    // The user may have taken it back in another chat.
    return decisions[id] !== 'dismissed' || record?.status === 'pending' || record?.status === 'confirmed';
  };
}

const isSettledElsewhere = (issue: FindingsIssue, shownAt: number, stored: readonly IssueRecord[]): boolean =>
  stored.some(other => wasSettledSince(other, shownAt) && isOfDefect(issue, other));

/** In doubt it is. */
function isOfApp({ childStates }: CoordinatorTurn, appUrl: string | undefined) {
  const begun = [...childStates.values()].flatMap(({ intent }) => intent?.area.startUrl ?? []);
  const domains = [appUrl ?? '', ...begun].map(domainOf).filter(Boolean);
  return (issue: SeenIssue): boolean => {
    const domain = domainOf(issue.url || pageOf(issue));
    return !domain || domains.length === 0 || domains.includes(domain);
  };
}

const domainOf = (address: string): string => registrableDomain(URL.parse(address)?.hostname ?? '');

/** Ids of runs that filed an issue which nobody has settled. */
export const runsWithIssues = (stored: readonly IssueRecord[]): ReadonlySet<string> =>
  new Set(stored.filter(issue => !isSettled(issue)).flatMap(({ detectedInRunId }) => detectedInRunId ?? []));

/** Defects of the app. */
function foundBy(turn: CoordinatorTurn, stored: readonly IssueRecord[]): FindingsIssue[] {
  const children = [...turn.childStates.values()].filter(child => !isOfOtherTask(turn, child));
  const runIds = new Set(children.flatMap(({ run }) => run?.id ?? []));
  return dedupeReportedIssues<FindingsIssue>([
    ...children.flatMap(({ result }) => result?.issues ?? []),
    // A run's record does not hold them.
    ...stored.filter(({ detectedInRunId = '' }) => runIds.has(detectedInRunId)).map(toReportedIssue),
    ...children.flatMap(({ label, result, endTime = 0 }) =>
      result
        ? childControlMalfunctionIssuesFromExplorerResult(label || 'Tested area', result).map(issue =>
            asNews(issue, stored, endTime),
          )
        : [],
    ),
  ]);
}

/** Its id is made of its words. What breaks again after it was mended is an issue of its own. */
function asNews(issue: FindingsIssue, stored: readonly IssueRecord[], seenAt: number): FindingsIssue {
  const mended = stored
    .filter(
      ({ id, status }) => status === 'resolved' && (id === issue.id || id.startsWith(`${issue.id}_again_`)),
    )
    .map(({ resolvedAt = 0 }) => resolvedAt)
    .filter(resolvedAt => resolvedAt <= seenAt);
  return mended.length > 0 ? { ...issue, id: `${issue.id}_again_${Math.max(...mended)}` } : issue;
}

/** Whatever speaks against the agents' own results. Never merged: they read alike, and each is about another area. */
function doubtsAbout(turn: CoordinatorTurn, chatId: string): FindingsIssue[] {
  const children = decisiveChildren(testersOf(turn));
  const doubts = [...loopBlockRiskIssues(children), ...verificationConflictIssues(children)];
  // Every chat has a first agent, by which its doubts are named.
  return doubts.map(issue => ({ ...issue, id: `${issue.id}_${chatId}` }));
}

type Decisions = NonNullable<FindingsMessageArgs['issueDecisions']>;

/** What the user said of each issue last. */
export const decisionsOn = (cards: readonly FindingsMessageArgs[]): Decisions =>
  Object.assign({}, ...cards.map(({ issueDecisions }) => issueDecisions));
