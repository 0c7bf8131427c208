// What runs of saved plans in earlier turns have to do with a card.
import { type ChatSession, isDecisive, runVerdict } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { lastFindingsAt } from '../chat/cards.ts';
import { isRepeatedBy, verdictOf } from '../chat/runsInWords.ts';
import { isOfOtherProduct } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { domainOf } from './places.ts';

/** Part of what the user wants, and no card has told of them: another message came in between. */
export function runsOfRequest({ turn }: LeadAgent): ChildState[] {
  const askedAt = turn.asked[0]?.at ?? Number.POSITIVE_INFINITY;
  return turn.earlierRuns.filter(({ startTime }) => startTime >= askedAt && startTime > lastFindingsAt(turn));
}

/** They speak against a release of the same app, whatever was tested since, until they pass or are gone. */
export async function failingRuns(runtime: LeadAgent, session: ChatSession): Promise<ChildState[]> {
  const { childStates, earlierRuns } = runtime.turn;
  const { initialUrl: appUrl = '' } = session.config;
  const isOfApp = (url: string) =>
    domainOf(url) === domainOf(appUrl) && !isOfOtherProduct(runtime, session, url);
  const failing = earlierRuns.filter(
    earlier =>
      earlier.run &&
      verdictOf(earlier.run) === 'fail' &&
      isOfApp(earlier.run.startUrl ?? appUrl) &&
      ![...childStates.values()].some(later => isRepeatedBy(earlier, later)),
  );
  const areOutdated = await Promise.all(failing.map(child => isRepeatedElsewhere(runtime, child)));
  return failing.filter((_, place) => !areOutdated[place]);
}

/** Plans also run from their own pages and in other chats, and some are deleted. False where nobody can tell. */
async function isRepeatedElsewhere(
  { baseDeps, sessionId }: LeadAgent,
  { planId = '', endTime = 0 }: ChildState,
): Promise<boolean> {
  const { testPlanV2Repo, testPlanV2RunRepo } = baseDeps;
  try {
    if ((await testPlanV2Repo?.get?.(planId)) === null) return true;
    const runs = (await testPlanV2RunRepo?.list?.(planId)) ?? [];
    return runs.some(
      run =>
        run.createdAt > endTime && !run.sessionId.startsWith(`${sessionId}:`) && isDecisive(runVerdict(run)),
    );
  } catch {
    return false;
  }
}
