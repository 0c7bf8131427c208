// The issues on a findings card: everything that speaks against the app or against the agents' own results.
import type { IssueRecord } from '@zorvanta/shared-types';
import type { FindingsIssue, FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { cardsOf } from '../chat/cards.ts';
import { hasAnyTokenMatch } from '../project/areaNames.ts';
import { decisiveChildren } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { testersOf } from './areas.ts';
import {
  childControlMalfunctionIssuesFromExplorerResult,
  loopBlockRiskIssues,
  verificationConflictIssues,
} from './childIssues.ts';
import { dedupeReportedIssues, isSevere, issuesLikelyDuplicate } from './sameIssues.ts';

interface CollectedIssues {
  /** Without any of the turn's own, those of earlier cards that nobody has settled. */
  issues: FindingsIssue[];
  /** Severe ones of earlier cards that are no part of this one. People release the whole app. */
  elsewhere: FindingsIssue[];
}

/** `stored` are all issues of the project. */
export function collectIssues(
  turn: CoordinatorTurn,
  stored: readonly IssueRecord[],
  areaNames: readonly string[],
): CollectedIssues {
  const cards = cardsOf(turn.messages, 'findings');
  const decisions = decisionsOn(cards);
  const settled = new Set(stored.filter(isSettled).map(({ id }) => id));
  const isOpen = ({ id }: FindingsIssue) => decisions[id] !== 'dismissed' && !settled.has(id);

  // One that was called mended and shows again is news.
  const confirmed = cards.flatMap(({ data }) =>
    (data.reported_issues ?? []).filter(({ id }) => decisions[id] === 'confirmed' && !settled.has(id)),
  );
  const found = [...foundBy(turn, stored), ...doubtsAbout(turn)]
    .map(issue => asConfirmed(issue, confirmed))
    .filter(isOpen);
  const earlier = dedupeReportedIssues(cards.flatMap(({ data }) => data.reported_issues ?? []).filter(isOpen))
    // Doubts about an earlier run say nothing about this one.
    .filter(({ risk_path }) => !risk_path);
  const known = earlier
    .filter(({ title, description }) => hasAnyTokenMatch(`${title} ${description}`, areaNames))
    .map(issue => ({ ...issue, carriedForward: true }));
  const issues = found.length > 0 ? found : known;
  const shown = new Set(issues.map(({ id }) => id));
  return { issues, elsewhere: earlier.filter(issue => isSevere(issue) && !shown.has(issue.id)) };
}

/** Found again, it is the one that the user has judged before, and needs no second judgement. */
const asConfirmed = (issue: FindingsIssue, confirmed: readonly FindingsIssue[]): FindingsIssue => {
  const known = confirmed.find(each => issuesLikelyDuplicate(each, issue));
  return known ? { ...issue, id: known.id } : issue;
};

/** Ids of runs that filed an issue which nobody has settled. */
export const runsWithIssues = (stored: readonly IssueRecord[]): ReadonlySet<string> =>
  new Set(stored.filter(issue => !isSettled(issue)).flatMap(({ detectedInRunId }) => detectedInRunId ?? []));

/** The user has dismissed it, or a test has shown that it is gone. */
const isSettled = ({ status }: IssueRecord): boolean => status === 'dismissed' || status === 'resolved';

/** Defects of the app. */
function foundBy(
  { childStates, childReportedIssues }: CoordinatorTurn,
  stored: readonly IssueRecord[],
): FindingsIssue[] {
  const children = [...childStates.values()];
  const runIds = new Set(children.flatMap(({ run }) => run?.id ?? []));
  return dedupeReportedIssues<FindingsIssue>([
    ...childReportedIssues,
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
function doubtsAbout(turn: CoordinatorTurn): FindingsIssue[] {
  const children = decisiveChildren(testersOf(turn));
  return [...loopBlockRiskIssues(children), ...verificationConflictIssues(children)];
}

type Decisions = NonNullable<FindingsMessageArgs['issueDecisions']>;

/** What the user said of each issue last. */
export const decisionsOn = (cards: readonly FindingsMessageArgs[]): Decisions =>
  Object.assign({}, ...cards.map(({ issueDecisions }) => issueDecisions));
