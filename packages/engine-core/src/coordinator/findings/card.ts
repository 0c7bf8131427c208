// The findings card, on which people ship or hold a release. The model may name areas, sum up and propose; what was
// tested, what was found and what that is worth follow from the agents' results.
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import type { FindingsCheckpointData, FindingsMessageArgs, TestedArea } from '../../contracts/checkpoints.ts';
import type { CoverageEntry } from '../../contracts/explorer.ts';
import type { ToolCallResult } from '../../contracts/loop.ts';
import { revisionCriteriaCarryOverEnabled } from '../../ground/featureFlags.ts';
import { isCalledRight, isCalledRightAt, isOfDefect, isOpen } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { dedupeReportedIssues } from '../../issues/sameIssues.ts';
import { carryOverUnchangedCriteria, isTotalCriteriaStrip } from '../../plans/revisedSteps.ts';
import { inSentences } from '../../reading/words.ts';
import { answer, endTurnWith } from '../../runtime/toolAnswer.ts';
import { cardsOf, decisionsOn, issuesOnCards, lastFindingsAt, postCard } from '../chat/cards.ts';
import { deletedIssues } from '../chat/deletedIssues.ts';
import { findingsAsShown } from '../chat/shownVerdict.ts';
import { readIssues } from '../chat/storedIssues.ts';
import { forgetShownResults } from '../chat/unfinishedWork.ts';
import { addInstruction } from '../conversation/openConversation.ts';
import { requestTested } from '../hearing/askedFor.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey, areaNamesMatch, matchesOfArea } from '../project/areaNames.ts';
import { childrenEnded } from '../sending/background.ts';
import { showBarrier } from '../sending/barrier.ts';
import { putFindingsAway } from '../sending/child/findingCards.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn, TestRecord } from '../turn.ts';
import { arrangeAreas, isOfOtherTask, testersOf, wasGivenUp } from './areas.ts';
import { asOfToday } from './asOfToday.ts';
import { collectIssues, isOpenAndSevere, issuesAlone, runsWithIssues } from './cardIssues.ts';
import type { FindingsClaims } from './claims.ts';
import { collectPriorDraftSteps } from './drafts.ts';
import { failingRuns } from './failingRuns.ts';
import { buildJournalFindings, extractTestProposals } from './journal.ts';
import { skippedAreas } from './knownApp.ts';
import { leftOver } from './leftOver.ts';
import { readOwnWords } from './ownWords.ts';
import { placesLeftOut, placesOf, readProducts } from './places.ts';
import { lookAgain } from './resolving.ts';
import { reviseCard } from './revision.ts';
import { issuesOfWork, readCardsOfWork, runsOfWork, testedBefore } from './sameWork.ts';
import { describeSignIn } from './signInState.ts';
import { fileBrokenControls, fileToldFaults } from './toldFaults.ts';
import { settleVerdict } from './verdict.ts';
import { reopenWanted } from './wantedAgain.ts';

export async function presentFindings(
  runtime: LeadAgent,
  session: ChatSession,
  title: string,
  claimed: FindingsClaims,
): Promise<ToolCallResult> {
  const { turn } = runtime;
  const isPremature = [...turn.childStates.values()].some(({ endTime }) => endTime === undefined);
  await childrenEnded(turn);
  turn.signal.throwIfAborted();
  if (turn.isPaused) return endTurnWith({ status: 'awaiting_user' });
  if (await showBarrier(runtime, session)) return endTurnWith({ status: 'agent_blocked' });

  const latest = cardsOf(turn.messages, 'findings').at(-1);
  // What was found before is no answer to an order to test.
  const isOldNews = (wantsTest(turn) || turn.retested) && !hasTests(turn) && !changesPlans(claimed);
  if (!hasTests(turn) && !turn.hasClaimedTests && (isOldNews || claimsNews(claimed, latest))) {
    // Once: a model that insists gets a card that says so.
    turn.hasClaimedTests = true;
    return answer({ status: 'error', error: NOTHING_NEW });
  }
  // What came of that is told in words, and no card may say anything else beside them.
  if (turn.retested) return endTurnWith({ status: 'told_in_words' });
  if (latest && isRevision(turn, claimed)) {
    const card = await asOfToday(runtime, session, reviseCard(latest, title, claimed), Boolean(isOldNews));
    const { shown } = await postFindings(runtime, session, card);
    return endTurnWith({ status: 'awaiting_curation', shown: outline(shown) });
  }
  // What the model thought before it knew the results is worth nothing.
  const claims = isPremature ? { ...claimed, verdict: {} } : claimed;
  const data = await showFindings(runtime, session, title, claims, {
    request: requestTested(runtime) || title,
  });
  return endTurnWith({ status: 'awaiting_curation', shown: outline(data) });
}

/** So that the model speaks of the card as the user sees it, and can close an issue that the user calls none. */
const outline = ({ verdict, tested_areas, reported_issues = [] }: FindingsCheckpointData) => ({
  verdict,
  areas: tested_areas.map(({ name, status }) => ({ name, status })),
  issues: reported_issues.map(({ id, severity, title }) => ({ id, severity, title })),
});

const NOTHING_NEW =
  'Nothing was presented: no agent has tested that, and a discovery is no test. Present a scope, send an Explorer, or answer in words if nothing is to be tested.';

const changesPlans = ({ areas }: FindingsClaims): boolean =>
  areas.some(({ draft_steps = [] }) => draft_steps.length > 0);

/** After a mere "continue" the latest result stands, if all of it was tested. */
const wantsTest = (turn: CoordinatorTurn): boolean =>
  turn.asked.some(({ at, concernsRecords }) => !concernsRecords && at >= lastFindingsAt(turn));

const hasTests = ({ childStates, childReportedIssues, untestedAreas }: CoordinatorTurn): boolean =>
  childReportedIssues.length + untestedAreas.size > 0 ||
  testersOf({ childStates }).some(child => !wasGivenUp(child));

/** Nobody has tested in this turn, and the model changes plans on the card or has no other results to show. */
function isRevision({ childStates, untestedAreas }: CoordinatorTurn, claimed: FindingsClaims): boolean {
  if (childStates.size + untestedAreas.size === 0) return true;
  return changesPlans(claimed) && [...childStates.values()].every(({ isEarlier }) => isEarlier);
}

/** Areas that stand on the latest card may be shown again, with other plans if need be. */
function claimsNews({ areas }: FindingsClaims, latest: FindingsMessageArgs | undefined): boolean {
  const known = latest?.data.tested_areas ?? [];
  const isKnown = (name: string) => matchesOfArea(known, name, area => area.name).length > 0;
  return !latest || areas.some(({ name, draft_steps = [] }) => draft_steps.length === 0 && !isKnown(name));
}

// ---- The card

/** Puts all results that the user has not seen into one card. */
async function showFindings(
  runtime: LeadAgent,
  session: ChatSession,
  title: string,
  claims: FindingsClaims,
  request: FindingsRequest,
): Promise<FindingsCheckpointData> {
  const { data, record } = await buildFindings(runtime, session, claims, request);
  const { id, shown } = await postFindings(runtime, session, { type: 'findings', title, data });
  const { turn } = runtime;
  turn.cardToComplete = { id, given: claims.suggestions, record };
  const told = [...turn.childStates.values()].filter(child => !isOfOtherTask(turn, child));
  await Promise.all(told.map(child => putFindingsAway(runtime, child)));
  await forgetShownResults(runtime);
  return shown;
}

/** Without a call of the model, whose answer would tell it of the card. `results` are those that it has not read yet. */
export async function showFindingsUnasked(
  runtime: LeadAgent,
  session: ChatSession,
  { title, claims, results = [] }: { title: string; claims: FindingsClaims; results?: readonly string[] },
  request: FindingsRequest,
): Promise<void> {
  const data = await showFindings(runtime, session, title, claims, request);
  const card = `The user sees these findings on a card: ${JSON.stringify(outline(data))}`;
  await addInstruction(runtime, session, '', [...results, card]);
}

interface FindingsRequest {
  /** What the user asked for. */
  request: string;
  /** It was one thing, and not what else is known of the area. */
  isFocused?: boolean;
}

/** For whoever reads what agents tell. */
const MOST_KNOWN = 50;

/** Each line needs those above it. */
async function buildFindings(
  runtime: LeadAgent,
  session: ChatSession,
  claims: FindingsClaims,
  { request, isFocused = false }: FindingsRequest,
): Promise<{ data: FindingsCheckpointData; record: TestRecord }> {
  const { turn } = runtime;
  await readCardsOfWork(runtime);
  await fileBrokenControls(runtime, session);
  const { notMet, fixed } = await lookAgain(runtime, session);
  const children = testersOf(turn).filter(child => !wasGivenUp(child));
  const places = placesOf(children, session.config);
  const visited = [session.config.initialUrl, ...children.flatMap(({ result }) => result?.visitedUrls ?? [])];
  const collect = async () => {
    const { stored: all, isUnread } = await readIssues(runtime, session.projectId);
    const stored = all.map(issue =>
      wasJustDismissed(runtime, issue) ? { ...issue, status: 'pending' as const } : issue,
    );
    const arranged = arrangeAreas(turn, claims, runsWithIssues(stored));
    const collected = collectIssues(turn, stored, {
      chatId: session.id,
      areaNames: isFocused ? [] : arranged.areas.map(({ name }) => name),
      appUrl: session.config.initialUrl,
      isOfProduct: await readProducts(runtime, session, openAddresses(stored)),
      ofWork: await issuesOfWork(turn, { places, notMet, fixed }),
      deleted: await deletedIssues(runtime, [...issuesOnCards(turn), ...issuesAlone(turn)], stored),
    });
    const onCard = new Set(collected.issues.map(({ id }) => id));
    const others = stored.filter(issue => !onCard.has(issue.id) && isOpen(issue, stored)).slice(-MOST_KNOWN);
    return {
      ...arranged,
      ...collected,
      areIssuesUnread: isUnread,
      known: others.map(issue => ({ ...toReportedIssue(issue), carriedForward: true })),
      calledRight: stored.filter(issue => isCalledRightAt(issue, visited)),
    };
  };
  const found = await collect();
  const left = leftOver(runtime, isFocused ? [] : await skippedAreas(runtime, session));
  const testers = [...children, ...runsOfWork(turn)];
  const leftPlaces = placesLeftOut(runtime, session, testers);
  const reasons = new Map([...left, ...leftPlaces].map(({ area, reason }) => [areaLabelKey(area), reason]));
  const { notTested, hasGaps, calledRight, known } = found;
  const read = await readOwnWords(runtime, {
    ...{ request, notTested, calledRight, issues: [...found.issues, ...known] },
    children: testers,
    leftOver: left,
    before: testedBefore(turn),
    config: session.config,
  });
  const faults = [...read.faults, ...(await reopenWanted(runtime, session, read.dismissed))];
  await fileToldFaults(runtime, session, faults);
  const { areas, issues, dismissed, inOtherApps, areIssuesUnread } =
    faults.length > 0 ? await collect() : found;
  const tested_areas = restoreDroppedCriteria(turn, areas);
  const wanted = [...read.missing, ...leftPlaces.map(({ area }) => area)];
  // "search", as the user has put it, and "Search", as an agent was called.
  const parts = Map.groupBy(wanted, areaLabelKey).values();
  const ownWords = { ...read, missing: [...parts].map(([first]) => first!) };
  const missing = ownWords.missing
    .filter(area => !notTested.some(known => areaNamesMatch(known.area, area)))
    .map(area => ({
      area,
      reason: reasons.get(areaLabelKey(area)) ?? 'Asked for, but nobody tested it.',
    }));
  const evidence = {
    children,
    ...{ issues, inOtherApps, areIssuesUnread },
    dismissed: dedupeReportedIssues([
      ...dismissed,
      ...read.dismissed.flatMap(({ issue }) =>
        faults.some(({ known }) => known?.id === issue.id) ? [] : toReportedIssue(issue),
      ),
    ]),
    notTested: [...notTested, ...missing],
    hasGaps,
    ownWords,
    gone: [...turn.gone],
    isAfterFix: turn.isAfterFix,
  };
  const failing = await failingRuns(runtime, session);
  const verdict = settleVerdict(claims.verdict, { ...evidence, failingRuns: failing });
  const ids = failing.flatMap(({ planId }) => planId ?? []);
  const failing_plans = ids.length > 0 &&
    ids.length === failing.length && {
      ids: [...new Set(ids)],
      home: session.config.initialUrl,
      once_they_pass: settleVerdict(claims.verdict, { ...evidence, failingRuns: [] }),
    };
  const record = {
    notTested: verdict.not_tested.map(({ area }) => area),
    ...{ request, summary: summaryOf(turn) || verdict.rationale },
    ...{ areas: tested_areas, coverage: coverageIn(turn), issues },
  };
  const { suggestions } = claims;
  const signIn = await describeSignIn(runtime, session, children);
  return {
    data: {
      ...{ tested_areas, places, verdict, suggestions, reported_issues: issues },
      ...(failing_plans && { failing_plans }),
      ...signIn,
    },
    record,
  };
}

/**
 * While its agent was still at work. It stands on the card like one that is dismissed there, and a wrong click can be taken
 * back.
 */
const wasJustDismissed = ({ turn, sessionId }: LeadAgent, issue: IssueRecord): boolean =>
  isCalledRight(issue) &&
  issue.createdAt >= turn.startedAt &&
  `${issue.detectedInSessionId}:`.startsWith(`${sessionId}:`);

const openAddresses = (stored: readonly IssueRecord[]): string[] =>
  stored.filter(issue => isOpenAndSevere(issue, stored)).map(({ url }) => url);

/** A draft that is written again may lose all its checks on the way. */
function restoreDroppedCriteria(turn: CoordinatorTurn, areas: TestedArea[]): TestedArea[] {
  const earlier = collectPriorDraftSteps(cardsOf(turn.messages, 'findings').at(-1)?.data.tested_areas);
  if (!revisionCriteriaCarryOverEnabled() || !isTotalCriteriaStrip(collectPriorDraftSteps(areas), earlier)) {
    return areas;
  }
  return areas.map(area => ({
    ...area,
    draft_steps: carryOverUnchangedCriteria(area.draft_steps ?? [], earlier),
  }));
}

/** Of those who tested: what stopped the others stands under "not tested". */
const summaryOf = (turn: CoordinatorTurn): string =>
  inSentences(
    testersOf(turn)
      .filter(hasTested)
      .map(({ result }) => result?.summary),
  );

const coverageIn = ({ childStates }: CoordinatorTurn): CoverageEntry[] =>
  [...childStates.values()].flatMap(({ result }) => result?.coverage ?? []);

// ---- Into the chat

const MAX_SUMMARY_CHARS = 1000;

async function postFindings(
  runtime: LeadAgent,
  { projectId }: ChatSession,
  card: FindingsMessageArgs,
): Promise<{ id: string; shown: FindingsCheckpointData }> {
  const { turn, baseDeps } = runtime;
  const stored = await baseDeps.issuesRepo.list(projectId, { status: ['confirmed', 'dismissed'] });
  const confirmed = stored.filter(({ status }) => status === 'confirmed').map(({ id }) => [id, 'confirmed']);
  const decisions = {
    ...Object.fromEntries(confirmed),
    ...decisionsOn(cardsOf(turn.messages, 'findings')),
  };
  const dismissed = stored.filter(issue => wasJustDismissed(runtime, issue));
  // All others are open. Whoever has taken back a dismissal may have done so on another card.
  const decided = (card.data.reported_issues ?? []).flatMap(
    (issue): [string, 'confirmed' | 'dismissed'][] => {
      if (dismissed.some(each => isOfDefect(issue, each))) return [[issue.id, 'dismissed']];
      return decisions[issue.id] === 'confirmed' ? [[issue.id, 'confirmed']] : [];
    },
  );
  const decidedCard = {
    ...card,
    ...(decided.length > 0 && { issueDecisions: Object.fromEntries(decided) }),
  };
  const { id } = await postCard(runtime, decidedCard);
  const shown = findingsAsShown(decidedCard);
  const { tested_areas, verdict, suggestions, reported_issues = [] } = shown;
  turn.findingsPresented = true;
  turn.proposals = extractTestProposals(suggestions);
  turn.findings = buildJournalFindings({
    summary: (summaryOf(turn) || verdict.rationale).slice(0, MAX_SUMMARY_CHARS),
    verdict: verdict.recommendation,
    rationale: verdict.rationale,
    areas: tested_areas.map(({ name }) => name),
    issues: reported_issues,
    // Of a plan that nobody has run, no later chat may take the steps for tested.
    draftSteps: tested_areas
      .filter(({ is_untried }) => !is_untried)
      .flatMap(({ name, draft_steps = [] }) =>
        tested_areas.length > 1 ? draft_steps.map(step => ({ ...step, area: name })) : draft_steps,
      ),
    coverage: coverageIn(turn),
  });
  return { id, shown };
}
