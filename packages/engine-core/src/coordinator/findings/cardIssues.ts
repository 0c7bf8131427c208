// The issues on a findings card: everything that speaks against the app or against the agents' own results.
import type { IssueRecord } from '@zorvanta/shared-types';
import type { FindingsIssue } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import {
  isCalledRight,
  isDoubt,
  isOfDefect,
  isOpen,
  isSettled,
  settledSince,
  settlesSighting,
} from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import {
  dedupeReportedIssues,
  isSevere,
  issuesLikelyDuplicate,
  pageOf,
  worstFirst,
} from '../../issues/sameIssues.ts';
import { withDoubtNoted } from '../../issues/unweighed.ts';
import { cardsOf, decisionsOn, issuesOnCards } from '../chat/cards.ts';
import { hasAnyTokenMatch } from '../project/areaNames.ts';
import { findingOf, isFinding } from '../sending/child/findingCards.ts';
import { decisiveChildren } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { isOfOtherTask, testersOf } from './areas.ts';
import { loopBlockRiskIssues, verificationConflictIssues } from './childIssues.ts';
import { domainOf } from './places.ts';
import { runsOfWork } from './sameWork.ts';

interface CollectedIssues {
  /**
   * The turn's own, and behind them the severe ones of earlier tests: people release the whole app, and whoever reads what
   * speaks against it has to be able to judge it there. Small ones of the tested areas only where the turn has none.
   */
  issues: PlacedIssue[];
  /** Met again, although the user has called them none. */
  dismissed: FindingsIssue[];
  /** Severe ones of other applications, which say nothing of this one. */
  inOtherApps: PlacedIssue[];
}

export interface PlacedIssue extends FindingsIssue {
  /** Where it was seen, if this test was not there. */
  host?: string;
}

interface Tested {
  chatId: string;
  areaNames: readonly string[];
  /** Where the application begins. */
  appUrl: string | undefined;
  /** Whatever machine or domain it is on. Nothing where nobody knows. */
  isOfProduct(address: string): boolean | undefined;
  /** Found by earlier parts of the same work. */
  ofWork: readonly FindingsIssue[];
  /** Ids of issues that the user has deleted. */
  deleted: ReadonlySet<string>;
}

/** `stored` are all issues of the project. */
export function collectIssues(
  turn: CoordinatorTurn,
  stored: readonly IssueRecord[],
  { chatId, areaNames, appUrl, isOfProduct, ofWork, deleted }: Tested,
): CollectedIssues {
  const confirmed = confirmedIssues(stored);
  const isStillOpen = openIn(turn, stored, deleted);
  const calledRight = stored.filter(isCalledRight);
  const isNone = (issue: FindingsIssue) =>
    !confirmed.some(({ id }) => id === issue.id) && calledRight.some(other => isOfDefect(issue, other));
  const { isHere, isOfApp } = comparePlaces(turn, appUrl, isOfProduct);
  const runs = runsOfWork(turn).filter(({ run }) => isHere(run?.startUrl ?? ''));
  const sightings = foundBy(turn, runs, stored).map(issue => asConfirmed(issue, confirmed));
  const doubts = doubtsAbout(turn, chatId);
  // One that is settled is no reason to leave out what somebody has met after that.
  const met = (isMeant: (issue: FindingsIssue) => boolean): FindingsIssue[] => [
    ...dedupeReportedIssues(sightings.filter(isMeant)),
    ...doubts.filter(isMeant),
  ];
  const found = met(issue => isStillOpen(issue) && !isNone(issue) && !isMendedSince(issue, stored));
  const onCards = dedupeReportedIssues(
    // To be listed again is not to be seen again.
    [...issuesOnCards(turn).filter(({ issue }) => !issue.carriedForward), ...issuesAlone(turn)]
      .filter(({ issue, shownAt }) => isStillOpen(issue) && !settledSince(issue, shownAt, stored))
      // It may have shown on another page since.
      .map(({ issue }) => ({ ...issue, url: stored.find(({ id }) => id === issue.id)?.url ?? issue.url }))
      .map(issue => asConfirmed(issue, confirmed)),
  );
  // Of other chats the severe ones will do, also before anybody has judged them: people release the app by this card alone.
  const ofOthers = dedupeReportedIssues(
    stored.filter(issue => isConfirmed(issue) || isOpenAndSevere(issue, stored)).map(toReportedIssue),
  ).filter(isSevere);
  // Doubts about an earlier run say nothing about this one.
  const earlier = dedupeReportedIssues([...onCards, ...ofOthers]).filter(
    issue => !isDoubt(issue) && !found.some(shown => issuesLikelyDuplicate(shown, issue)),
  );
  const place = (issue: FindingsIssue): PlacedIssue => ({
    ...issue,
    ...(!isHere(pageOf(issue)) && { host: hostOf(pageOf(issue)) }),
  });
  const isOfAreas = ({ title, description }: FindingsIssue): boolean =>
    hasAnyTokenMatch(`${title} ${description}`, areaNames);
  const known = earlier
    .filter(issue => isOfApp(pageOf(issue)))
    .map(issue => ({ ...issue, since: ofWork.find(each => issuesLikelyDuplicate(each, issue))?.since }));
  const all = [...found, ...known.filter(({ since }) => since === 'found').map(place)];
  const old = known
    .filter(({ since }) => since !== 'found')
    .filter(
      issue =>
        isSevere(issue) || issue.since || (all.length === 0 && isHere(pageOf(issue)) && isOfAreas(issue)),
    )
    .map(issue => ({ ...place(issue), carriedForward: true }));
  return {
    issues: [...worstFirst(all), ...worstFirst(old)].map(withDoubtNoted),
    dismissed: met(isNone),
    inOtherApps: earlier.filter(issue => isSevere(issue) && !isOfApp(pageOf(issue))).map(place),
  };
}

// ---- What is known of them

/** Filed by agents whose turn broke off before there was a card: they stand in the chat by themselves. */
export const issuesAlone = ({ messages }: CoordinatorTurn): { issue: FindingsIssue; shownAt: number }[] =>
  messages.filter(isFinding).map(message => ({ issue: findingOf(message), shownAt: message.timestamp }));

const isConfirmed = ({ status }: IssueRecord): boolean => status === 'confirmed';

export const isOpenAndSevere = (issue: IssueRecord, stored: readonly IssueRecord[]): boolean =>
  issue.category !== 'environment' && isSevere(toReportedIssue(issue)) && isOpen(issue, stored);

/** In any chat. One that was called mended and shows again is news. */
const confirmedIssues = (stored: readonly IssueRecord[]): FindingsIssue[] =>
  stored.filter(isConfirmed).map(toReportedIssue);

/** Found again, it is the one that the user has judged before, and needs no second judgement. */
function asConfirmed(issue: FindingsIssue, confirmed: readonly FindingsIssue[]): FindingsIssue {
  if (isDoubt(issue)) return issue;
  const known =
    confirmed.find(({ id }) => id === issue.id) ??
    confirmed.find(each => !isDoubt(each) && issuesLikelyDuplicate(each, issue));
  if (!known) return issue;
  // The user has looked at it.
  const { isUnweighed: _, ...evidence } = issue.evidence ?? { capturedAt: 0, actions: [] };
  return { ...issue, id: known.id, ...(issue.evidence && { evidence }) };
}

function openIn({ messages }: CoordinatorTurn, stored: readonly IssueRecord[], deleted: ReadonlySet<string>) {
  const decisions = decisionsOn(cardsOf(messages, 'findings'));
  const records = new Map(stored.map(issue => [issue.id, issue]));
  return ({ id }: FindingsIssue): boolean => {
    const record = records.get(id);
    if (deleted.has(id) || (record && isSettled(record))) return false;
    // The user may have taken it back in another chat.
    return decisions[id] !== 'dismissed' || record?.status === 'pending' || record?.status === 'confirmed';
  };
}

/** Two agents may have met it before somebody has mended it, and one of them again after that. */
const isMendedSince = (issue: FindingsIssue, stored: readonly IssueRecord[]): boolean => {
  const { capturedAt: seenAt = Number.POSITIVE_INFINITY } = issue.evidence ?? {};
  return stored.some(
    other => other.status === 'resolved' && settlesSighting(other, seenAt) && isOfDefect(issue, other),
  );
};

/** Whether an address is where this test was, and whether at least in the same application. In doubt it is. */
function comparePlaces({ childStates }: CoordinatorTurn, appUrl = '', isOfProduct: Tested['isOfProduct']) {
  const children = [...childStates.values()];
  const begun = [appUrl, ...children.flatMap(({ intent }) => intent?.area.startUrl ?? [])];
  const visited = children.flatMap(({ result }) => result?.visitedUrls ?? []);
  const isAmong = (addresses: readonly string[], part: (address: string) => string) => {
    const known = addresses.map(part).filter(Boolean);
    return (address: string): boolean => {
      const place = part(address);
      return !place || known.length === 0 || known.includes(place);
    };
  };
  const isOfDomain = isAmong(begun, domainOf);
  const isOfApp = (address: string) => isOfProduct(address) ?? isOfDomain(address);
  const isVisited = isAmong([...begun, ...visited], hostOf);
  return { isOfApp, isHere: (address: string) => isOfApp(address) && isVisited(address) };
}

const hostOf = (address: string): string => URL.parse(address)?.host.replace(/^www\./, '') ?? '';

/** Ids of runs that filed an issue which nobody has settled. */
export const runsWithIssues = (stored: readonly IssueRecord[]): ReadonlySet<string> =>
  new Set(stored.filter(issue => !isSettled(issue)).flatMap(({ detectedInRunId }) => detectedInRunId ?? []));

/** Defects of the app, each as often as it was met. `runs` are those of saved plans that the same work began with. */
function foundBy(
  turn: CoordinatorTurn,
  runs: readonly ChildState[],
  stored: readonly IssueRecord[],
): FindingsIssue[] {
  const children = [...turn.childStates.values()].filter(child => !isOfOtherTask(turn, child));
  const runIds = new Set([...children, ...runs].flatMap(({ run }) => run?.id ?? []));
  return [
    ...children.flatMap(({ result }) => result?.issues ?? []),
    // A run's record does not hold them.
    ...stored.filter(({ detectedInRunId = '' }) => runIds.has(detectedInRunId)).map(toReportedIssue),
  ];
}

/** Whatever speaks against the agents' own results. Never merged: they read alike, and each is about another area. */
function doubtsAbout(turn: CoordinatorTurn, chatId: string): FindingsIssue[] {
  const children = decisiveChildren(testersOf(turn));
  const doubts = [...loopBlockRiskIssues(children), ...verificationConflictIssues(children)];
  // Every chat has a first agent, by which its doubts are named.
  return doubts.map(issue => ({ ...issue, id: `${issue.id}_${chatId}` }));
}
