// What was planned or begun for the request of the turn, and came to no end. Whoever takes it up may call it by any other
// name, so that only the reports tell whether it was tested since.
import type { FindingsVerdict } from '../../contracts/checkpoints.ts';
import { cardsOf } from '../chat/cards.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import { forgottenPages } from '../scoping/forgottenPages.ts';
import { isNoGap, NOT_MAPPED } from '../scoping/leftOut.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { isOfOtherTask, testersOf, triesOf, wasGivenUp } from './areas.ts';
import { NOBODY_SENT, STOPPED, whatStoppedChild, whyNotTested } from './notTested.ts';
import { messagesOfWork, runsOfWork, workBeganAt } from './sameWork.ts';

type UntestedArea = FindingsVerdict['not_tested'][number];

/** `skipped`: areas of an app that is known from earlier tests. */
export function leftOver(runtime: LeadAgent, skipped: readonly UntestedArea[]): UntestedArea[] {
  const { turn } = runtime;
  const stopped = testersOf(turn).filter(child => wasGivenUp(child) && !isOfOtherTask(turn, child));
  const left = [
    ...stopped.map(child => ({
      area: child.label,
      reason: child.status === 'interrupted' || child.status === 'failed' ? STOPPED : whatStoppedChild(child),
    })),
    // Saved plans that came to no verdict.
    ...runsOfWork(turn)
      .filter(run => !hasTested(run))
      .map(run => ({ area: run.label, reason: whyNotTested(run) })),
    ...leftOfScope(runtime),
    ...leftOnCard(turn),
    ...skipped,
  ].filter(({ area, reason }) => areaLabelKey(area) && !isNoGap(reason) && isNobodysWork(runtime, area));
  return [...Map.groupBy(left, ({ area }) => areaLabelKey(area)).values()].map(([first]) => first!);
}

/** Otherwise the card tells how its own agent fared, or why there was none. */
const isNobodysWork = ({ turn }: LeadAgent, area: string): boolean =>
  triesOf(turn, area).every(wasGivenUp) && !turn.untestedAreas.has(area);

/** The user has written on before there was a card. */
function leftOfScope(runtime: LeadAgent): UntestedArea[] {
  const { chat, turn } = runtime;
  const since = workBeganAt(turn);
  const { approved, approvedSince = 0 } = chat.unfinished ?? {};
  if (approved && approvedSince >= since) {
    return [
      ...approved.map(({ plan, whyUntested = NOBODY_SENT }) => ({ area: plan.area, reason: whyUntested })),
      ...forgottenPages(runtime).map(({ name }) => ({ area: name, reason: NOBODY_SENT })),
    ];
  }
  const messages = messagesOfWork(turn);
  const placeOf = (type: 'scope' | 'findings') =>
    messages.findLastIndex(message => cardsOf([message], type)[0]);
  const shown = placeOf('scope');
  if (shown > placeOf('findings')) {
    const [scope] = cardsOf([messages[shown]!], 'scope');
    return scope!.data.areas.map(({ name }) => ({ area: name, reason: NOBODY_SENT }));
  }
  return shown < 0 ? foundByDiscovery(turn) : [];
}

/** The lead agent was stopped on its way to a scope, or made none. */
function foundByDiscovery(turn: CoordinatorTurn): UntestedArea[] {
  const discoveries = [...turn.childStates.values()].filter(
    ({ intent, startTime }) => intent?.area.isDiscovery && startTime >= workBeganAt(turn),
  );
  const found = discoveries
    .flatMap(({ result }) => (result?.status === 'completed' && result.discoveredAreas) || [])
    .map(({ name }) => ({ area: name, reason: NOBODY_SENT }));
  return found.length > 0 || discoveries.length === 0
    ? found
    : [{ area: 'The rest of the app', reason: NOT_MAPPED }];
}

/** "Also the wishlist" does not complete a test of the whole app. */
const leftOnCard = (turn: CoordinatorTurn): UntestedArea[] =>
  (cardsOf(messagesOfWork(turn), 'findings').at(-1)?.data.verdict.not_tested ?? []).filter(
    ({ is_aside }) => !is_aside,
  );
