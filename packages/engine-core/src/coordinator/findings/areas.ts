// Which areas stand on a findings card, and how they fared. That follows from what the agents did: the model names and
// orders the areas, and no more.
import type { PlanStep } from '@zorvanta/shared-types';
import type { FindingsVerdict, TestedArea } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { type DraftTestCase, LOOKED_AT } from '../../contracts/explorer.ts';
import { appAt } from '../../scope/navigationBoundary.ts';
import { extractHttpUrls } from '../../scope/navigationScope.ts';
import { cardsOf } from '../chat/cards.ts';
import { verdictOf } from '../chat/runsInWords.ts';
import { areaLabelKey, areaNamesMatch, matchesOfArea, namingWordsKey } from '../project/areaNames.ts';
import { isNoGap } from '../scoping/leftOut.ts';
import { decisiveChildren, hasTested, recordedDeeds } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import type { AreaClaim, FindingsClaims } from './claims.ts';
import { childDraftTestCases } from './drafts.ts';
import { NOBODY_SENT, whatStoppedChild } from './notTested.ts';
import { reviseDrafts } from './revision.ts';
import { workBeganAt } from './sameWork.ts';

interface CardAreas {
  areas: TestedArea[];
  notTested: UntestedArea[];
  /** Some of them were asked for, and nobody chose to leave them out. */
  hasGaps: boolean;
}

type UntestedArea = FindingsVerdict['not_tested'][number];

/** `faultyRuns` are the ids of those runs of saved plans that filed an issue: their own records do not tell. */
export function arrangeAreas(
  turn: CoordinatorTurn,
  { areas, verdict }: FindingsClaims,
  faultyRuns: ReadonlySet<string>,
): CardAreas {
  // What these left undone, and is still wanted, is for the readers of the reports.
  const wanted = testersOf(turn).filter(child => !wasGivenUp(child));
  const arrangement = assignClaims(decisiveChildren(wanted), areas);
  const untested = listUntested(turn, arrangement);
  return {
    areas: describeAreas(turn, arrangement, faultyRuns),
    notTested: addClaimed(turn, untested, verdict.not_tested),
    hasGaps: untested.some(({ reason }) => !isNoGap(reason)),
  };
}

/** The agents that a findings card is about. A discovery only finds out what there is to test. */
export const testersOf = ({ childStates }: Pick<CoordinatorTurn, 'childStates'>): ChildState[] =>
  [...childStates.values()].filter(({ intent }) => !intent?.area.isDiscovery);

/** However it ended, the user has written on since: what it left undone is for others, or is not wanted any more. */
export const wasGivenUp = (child: ChildState): boolean => child.isEarlier === true && !hasTested(child);

/** The user has asked for something else since. Whatever it had found by then stands in the chat. */
export const isOfOtherTask = (turn: CoordinatorTurn, child: ChildState): boolean =>
  wasGivenUp(child) && child.startTime < workBeganAt(turn);

// ---- Who tested what

interface Arrangement {
  /** Each area with the agent whose result counts for it. */
  works: { name: string; child: ChildState; claim?: AreaClaim }[];
  /** No agent of the turn goes by their names. */
  others: AreaClaim[];
  /** Some agents go by no name that the model gave: `others` may mean them. */
  mayBeRenamed: boolean;
}

function assignClaims(children: readonly ChildState[], claims: readonly AreaClaim[]): Arrangement {
  const distinct = new Map(claims.toReversed().map(claim => [areaLabelKey(claim.name), claim]));
  const assigned = [...distinct.values()]
    .reverse()
    .map(claim => ({ claim, meant: childrenMeant(children, claim) }));
  // A name that could mean several agents stands for none: each of them is listed by its own.
  const claimed = assigned.flatMap(({ claim, meant: [child, ...more] }) =>
    child && more.length === 0 ? [{ name: claim.name, child, claim }] : [],
  );
  // "Cart" and "Cart area" are one area, which has issues if either has.
  const named = [
    ...Map.groupBy(claimed, ({ name, child }) => `${child.id} ${namingWordsKey(name)}`).values(),
  ].map(([first, ...again]) => ({
    ...first!,
    claim: again.find(({ claim }) => claim.status === 'issues_found')?.claim ?? first!.claim,
  }));
  const unnamed = children
    .filter(child => !named.some(work => work.child === child))
    .map(child => ({ name: child.label.trim() || 'Unnamed area', child }));
  return {
    works: [...named, ...unnamed],
    others: assigned.filter(({ meant }) => meant.length === 0).map(({ claim }) => claim),
    mayBeRenamed: unnamed.length > 0,
  };
}

/** By its name, or else by what it says to have tested: one agent may be sent to several areas. */
function childrenMeant(children: readonly ChildState[], { name, childId }: AreaClaim): ChildState[] {
  if (childId) return children.filter(({ id }) => id === childId);
  const byLabel = matchesOfArea(children, name, ({ label }) => label);
  if (byLabel.length > 0) return byLabel;
  return children.filter(({ result }) => matchesOfArea(result?.coverage ?? [], name, ({ area }) => area)[0]);
}

// ---- Tested areas

function describeAreas(
  turn: CoordinatorTurn,
  { works, others }: Arrangement,
  faultyRuns: ReadonlySet<string>,
): TestedArea[] {
  const drafts = worthSaving(turn);
  const tested = works.map(({ name, child, claim }) => {
    const hasDefects = triesOf(turn, child.label).some(each => showsDefect(each, faultyRuns));
    const { steps = [], title = '' } = drafts.get(child.label) ?? {};
    // A plan stands on the card once, also when its agent tested several areas.
    drafts.delete(child.label);
    return {
      name,
      status: statusOf(child, hasDefects, claim),
      draft_steps: steps,
      ...(title && title !== name && { draft_title: title }),
      ...(steps.length > 0 && isUntried(turn, child.label, steps) && { is_untried: true as const }),
      ...coverageOf(child, name),
      ...(child.intent?.area.layout && { layout: child.intent.area.layout }),
    };
  });
  const leftDrafts = [...drafts].map(([label, { steps, title }]) => ({
    name: label,
    ...(title && title !== label && { draft_title: title }),
    status: triesOf(turn, label).some(hasWorked) ? ('clean' as const) : ('partial' as const),
    draft_steps: steps,
  }));
  const earlier = earlierAreas(turn);
  const revised = reviseDrafts(earlier, others).filter(area => !earlier.includes(area));
  return [...tested, ...leftDrafts, ...revised];
}

/** An agent that was stopped early leaves a few clicks, whose run would pass whatever the app does. Nobody may save that. */
function worthSaving(turn: CoordinatorTurn): Map<string, DraftTestCase> {
  const drafts = [...childDraftTestCases(turn.childStates.values())];
  return new Map(
    drafts.filter(([label, { steps }]) => steps.some(isCheck) || triesOf(turn, label).some(hasWorked)),
  );
}

/**
 * Whoever has done nothing may write a whole plan, and whoever has only looked knows no more than that pages open. Nor has
 * anybody tried a plan that begins in an app where its agent never was.
 */
function isUntried(turn: CoordinatorTurn, label: string, steps: readonly PlanStep[]): boolean {
  const results = triesOf(turn, label).flatMap(({ result }) => result ?? []);
  const deeds = results.flatMap(result => result.deeds ?? []);
  const visited = results.flatMap(({ visitedUrls = [] }) => visitedUrls).map(appAt);
  const [first, ...later] = steps.filter(({ type }) => type === 'action');
  const [start] = extractHttpUrls(first?.text ?? '');
  const needsMore = later.some(({ text }) => !/https?:\/\//.test(text));
  return (
    !deeds.some(deed => !needsMore || !deed.startsWith(LOOKED_AT)) ||
    (start !== undefined && visited.length > 0 && !visited.includes(appAt(start)))
  );
}

/** The plan of a discovery tells that the pages open, and so they did. */
const hasWorked = (child: ChildState): boolean =>
  hasTested(child) || child.result?.discoveredAreas?.some(({ unverified }) => !unverified) === true;

const isCheck = ({ type, criteria = [] }: DraftTestCase['steps'][number]): boolean =>
  type.startsWith('verify') || criteria.length > 0;

export const triesOf = ({ childStates }: CoordinatorTurn, areaLabel: string): ChildState[] =>
  [...childStates.values()].filter(({ label }) => areaLabelKey(label) === areaLabelKey(areaLabel));

/** Whoever is sent to an area again has to do what is still missing there. */
const latestTry = (turn: CoordinatorTurn, child: ChildState): ChildState =>
  triesOf(turn, child.label).findLast(each => !wasGivenUp(each)) ?? child;

function statusOf(child: ChildState, hasDefects: boolean, claim?: AreaClaim): TestedArea['status'] {
  if (hasTested(child)) {
    if (hasDefects || claim?.status === 'issues_found') return 'issues_found';
    return child.run && verdictOf(child.run) === 'warned' ? 'partial' : 'clean';
  }
  return hasDefects || child.status === 'interrupted' ? 'partial' : 'blocked';
}

const showsDefect = ({ result, run }: ChildState, faultyRuns: ReadonlySet<string>): boolean =>
  (run && (verdictOf(run) === 'fail' || faultyRuns.has(run.id))) ||
  Boolean(result?.issues.length || result?.verificationConflict);

function coverageOf(
  child: ChildState,
  name: string,
): Pick<TestedArea, 'coverage_tested' | 'coverage_not_tested' | 'deeds'> {
  const all = child.result?.coverage ?? [];
  const own = matchesOfArea(all, name, ({ area }) => area);
  const entries = own.length > 0 ? own : all;
  const notTested = entries.flatMap(entry => entry.notTested ?? []);
  const tested = entries.flatMap(({ tested }) => tested);
  return {
    ...(tested.length > 0 && { coverage_tested: tested }),
    ...(hasTested(child) && { deeds: recordedDeeds(child) }),
    ...(notTested.length > 0 && { coverage_not_tested: [...new Set(notTested)] }),
  };
}

// ---- Drafts that the model changed

const earlierAreas = ({ messages }: CoordinatorTurn): TestedArea[] =>
  cardsOf(messages, 'findings')
    .toReversed()
    .flatMap(({ data }) => data.tested_areas);

// ---- Areas without a result

function listUntested(turn: CoordinatorTurn, { works, others, mayBeRenamed }: Arrangement): UntestedArea[] {
  const earlier = earlierAreas(turn);
  const invented = mayBeRenamed
    ? []
    : others.filter(({ name }) => !matchesOfArea(earlier, name, area => area.name)[0]);
  return [
    ...works
      .map(({ name, child }) => ({ name, child: latestTry(turn, child) }))
      .filter(({ child }) => !hasTested(child))
      .map(({ name, child }) => ({ area: name, reason: whatStoppedChild(child) })),
    ...[...turn.untestedAreas]
      .filter(([area]) => triesOf(turn, area).length === 0)
      .map(([area, reason]) => ({ area, reason })),
    ...invented
      .filter(({ name }) => ![...turn.untestedAreas.keys()].some(area => areaNamesMatch(area, name)))
      .map(({ name }) => ({ area: name, reason: NOBODY_SENT })),
  ];
}

/** By its own account. */
const hasTestedAll = (child: ChildState): boolean =>
  hasTested(child) && !child.result?.coverage?.some(({ notTested = [] }) => notTested.length > 0);

/** The model repeats what it was told, in its own words, and says more at times. */
function addClaimed(
  turn: CoordinatorTurn,
  untested: readonly UntestedArea[],
  claimed: readonly UntestedArea[] = [],
): UntestedArea[] {
  const isNews = ({ area }: UntestedArea) =>
    !untested.some(known => areaNamesMatch(known.area, area)) && !triesOf(turn, area).some(hasTestedAll);
  return [...untested, ...claimed.filter(isNews).map(each => ({ ...each, is_aside: true as const }))];
}
