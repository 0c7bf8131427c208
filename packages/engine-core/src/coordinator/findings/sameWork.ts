// All that the user has asked for since one message is one piece of work, however many turns and cards it takes: "go on"
// after a failure or a question tests the rest. People release by its latest card, so each card tells of all of it. What
// earlier turns have tested, found and left over counts like the card's own, until something later says otherwise.
import type { ChatMessage } from '@zorvanta/shared-types';
import type { FindingsIssue, TestedArea } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { issuesLikelyDuplicate } from '../../issues/sameIssues.ts';
import { cardsOf, lastFindingsAt } from '../chat/cards.ts';
import { isRepeatedBy } from '../chat/runsInWords.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';

export const workBeganAt = ({ asked }: Pick<CoordinatorTurn, 'asked'>): number =>
  asked[0]?.at ?? Number.POSITIVE_INFINITY;

export const messagesOfWork = (turn: CoordinatorTurn): ChatMessage[] =>
  turn.messages.filter(({ timestamp }) => timestamp > workBeganAt(turn));

/** A turn reads the newest part of its chat, and a piece of work may last a week. */
export async function readCardsOfWork({ turn, baseDeps, sessionId }: LeadAgent): Promise<void> {
  const begin = turn.messages[0]?.timestamp ?? 0;
  if (begin <= workBeganAt(turn)) return;
  const stored = await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false });
  const cards = stored.filter(
    ({ actionName, timestamp }) =>
      actionName === 'present_checkpoint' && timestamp < begin && timestamp > workBeganAt(turn),
  );
  turn.messages = [...cards, ...turn.messages];
}

const cardsOfWork = (turn: CoordinatorTurn) =>
  cardsOf(messagesOfWork(turn), 'findings').map(({ data }) => data);

// ---- What it has tested

/** As its cards name them. */
export const placesOfWork = (turn: CoordinatorTurn): string[] =>
  cardsOfWork(turn).flatMap(({ places = [] }) => places);

export interface EarlierTest {
  area: TestedArea;
  shownAt: number;
}

export const testedBefore = (turn: CoordinatorTurn): EarlierTest[] =>
  messagesOfWork(turn).flatMap(message =>
    cardsOf([message], 'findings')
      .flatMap(({ data }) => data.tested_areas)
      .filter(({ status }) => status === 'clean' || status === 'issues_found')
      .map(area => ({ area, shownAt: message.timestamp })),
  );

const earlierRunsOfWork = (turn: CoordinatorTurn): ChildState[] =>
  turn.earlierRuns.filter(run => run.startTime >= workBeganAt(turn) && !wasRunAgain(turn, run));

/** Runs of saved plans that no card has told of: another message came in between. */
export const runsOfWork = (turn: CoordinatorTurn): ChildState[] =>
  earlierRunsOfWork(turn).filter(({ startTime }) => startTime > lastFindingsAt(turn));

/** Such runs, once a card has told of them: it names only the areas of its own turn. */
export function runsToldBefore(turn: CoordinatorTurn): ChildState[] {
  const areas = new Set(testedBefore(turn).map(({ area }) => area.name));
  return earlierRunsOfWork(turn).filter(
    ({ startTime, label }) => startTime <= lastFindingsAt(turn) && !areas.has(label),
  );
}

const wasRunAgain = ({ childStates }: CoordinatorTurn, earlier: ChildState): boolean =>
  [...childStates.values()].some(later => isRepeatedBy(earlier, later));

// ---- What it has found

type SinceFound = FindingsIssue & Required<Pick<FindingsIssue, 'since'>>;

/**
 * As long as nothing has come of an issue since, it counts as on the day it was found. `places` are those of the new card:
 * what was found on staging need not be on production. Who repeated the steps of those in `notMet` has met nothing, and those in
 * `fixed` are called so by the user.
 */
export function issuesOfWork(
  turn: CoordinatorTurn,
  {
    places,
    notMet,
    fixed,
  }: { places: readonly string[]; notMet: ReadonlySet<string>; fixed: ReadonlySet<string> },
): SinceFound[] {
  return asLastSeen(turn, places).map(issue => {
    if (fixed.has(issue.id)) return { ...issue, since: 'called_fixed' };
    return notMet.has(issue.id) ? { ...issue, since: 'not_met_again' } : issue;
  });
}

/** Found by this work, and not only listed on its cards. Each defect once: who meets it again may have filed it anew. */
function asLastSeen(turn: CoordinatorTurn, placesNow: readonly string[]): SinceFound[] {
  const defects: { issue: FindingsIssue; foundAt?: readonly string[] }[] = [];
  for (const { reported_issues = [], places = [] } of cardsOfWork(turn)) {
    for (const issue of reported_issues) {
      const known = defects.find(defect => issuesLikelyDuplicate(defect.issue, issue));
      const foundAt = issue.carriedForward ? known?.foundAt : places;
      if (known) Object.assign(known, { issue, foundAt });
      else defects.push({ issue, foundAt });
    }
  }
  return defects.flatMap(({ issue, foundAt }) => {
    if (!foundAt) return [];
    const isNoted = issue.since === 'called_fixed' || issue.since === 'not_met_again';
    const since = areApart(foundAt, placesNow) ? 'left_behind' : 'found';
    return { ...issue, since: isNoted ? issue.since! : since };
  });
}

/** In doubt they are not. Each test may have come by other pages, and by other hosts of the same app. */
function areApart(places: readonly string[], others: readonly string[]): boolean {
  const hostOf = (place: string) => place.replace(/^www\.|[:/].*$/g, '');
  const hosts = new Set(others.map(hostOf));
  return places.length > 0 && hosts.size > 0 && !places.some(place => hosts.has(hostOf(place)));
}
