// What was planned or begun for the request of the turn, and came to no end. Whoever takes it up may call it by any other
// name, so that only the reports tell whether it was tested since.
import type { FindingsVerdict } from '../../contracts/checkpoints.ts';
import { cardsOf } from '../chat/cards.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import { DEFERRED, isNoGap, NEEDS_CREDENTIALS, NOT_MAPPED } from '../scoping/leftOut.ts';
import { isOfOtherTask, testersOf, triesOf, wasGivenUp } from './areas.ts';
import { NOBODY_SENT, STOPPED } from './notTested.ts';

type UntestedArea = FindingsVerdict['not_tested'][number];

export function leftOver(runtime: LeadAgent): UntestedArea[] {
  const { turn } = runtime;
  const stopped = testersOf(turn).filter(child => wasGivenUp(child) && !isOfOtherTask(turn, child));
  const left = [
    ...stopped.map(({ label }) => ({ area: label, reason: STOPPED })),
    ...leftOfScope(runtime),
    ...leftOnCard(runtime),
  ].filter(({ area, reason }) => areaLabelKey(area) && !isNoGap(reason) && isNobodysWork(runtime, area));
  return [...Map.groupBy(left, ({ area }) => areaLabelKey(area)).values()].map(([first]) => first!);
}

/** Otherwise the card tells how its own agent fared, or why there was none. */
const isNobodysWork = ({ turn }: LeadAgent, area: string): boolean =>
  triesOf(turn, area).every(wasGivenUp) && !turn.untestedAreas.has(area);

const askedAt = ({ turn }: LeadAgent): number => turn.asked[0]?.at ?? Number.POSITIVE_INFINITY;

/** The user has written on before there was a card. */
function leftOfScope(runtime: LeadAgent): UntestedArea[] {
  const { chat, turn } = runtime;
  const since = askedAt(runtime);
  const { approved, approvedSince = 0 } = chat.unfinished ?? {};
  if (approved && approvedSince >= since) {
    return approved.map(({ plan, whyUntested = NOBODY_SENT }) => ({ area: plan.area, reason: whyUntested }));
  }
  const isCard = (type: 'scope' | 'findings') =>
    turn.messages.findLastIndex(message => message.timestamp > since && cardsOf([message], type)[0]);
  const shown = isCard('scope');
  if (shown > isCard('findings')) {
    const [scope] = cardsOf([turn.messages[shown]!], 'scope');
    return scope!.data.areas.map(({ name }) => ({ area: name, reason: NOBODY_SENT }));
  }
  return shown < 0 ? foundByDiscovery(runtime) : [];
}

/** The lead agent was stopped on its way to a scope, or made none. */
function foundByDiscovery(runtime: LeadAgent): UntestedArea[] {
  const since = askedAt(runtime);
  const discoveries = [...runtime.turn.childStates.values()].filter(
    ({ intent, startTime }) => intent?.area.isDiscovery && startTime >= since,
  );
  const found = discoveries
    .flatMap(({ result }) => (result?.status === 'completed' && result.discoveredAreas) || [])
    .map(({ name }) => ({ area: name, reason: NOBODY_SENT }));
  return found.length > 0 || discoveries.length === 0
    ? found
    : [{ area: 'The rest of the app', reason: NOT_MAPPED }];
}

/** "Also the wishlist" does not complete a test of the whole app. What the user has named is read from the request itself. */
function leftOnCard(runtime: LeadAgent): UntestedArea[] {
  const since = runtime.turn.messages.filter(({ timestamp }) => timestamp > askedAt(runtime));
  const planned = cardsOf(since, 'scope').flatMap(({ data }) =>
    data.areas.map(({ name }) => areaLabelKey(name)),
  );
  const last = cardsOf(since, 'findings').at(-1)?.data.verdict.not_tested ?? [];
  return last.filter(({ area, reason }) => planned.includes(areaLabelKey(area)) || NAMELESS.has(reason));
}
/** Neither a scope nor the request need have a name for it. */
const NAMELESS: ReadonlySet<string> = new Set([
  DEFERRED,
  NEEDS_CREDENTIALS,
  NOT_MAPPED,
  STOPPED,
  NOBODY_SENT,
]);
