// Saved plans that failed in earlier turns speak against a release of the same app, whatever was tested since, until they
// pass or are gone.
import { type ChatSession, isDecisive, type RunVerdict, runVerdict } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { verdictOf } from '../chat/runsInWords.ts';
import { isOfOtherProduct } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { domainOf } from './places.ts';
import { wasRunAgain } from './sameWork.ts';

export async function failingRuns(runtime: LeadAgent, session: ChatSession): Promise<ChildState[]> {
  const { turn } = runtime;
  const { initialUrl: appUrl = '' } = session.config;
  const isOfApp = (url: string) =>
    domainOf(url) === domainOf(appUrl) && !isOfOtherProduct(runtime, session, url);
  const failing = turn.earlierRuns.filter(
    earlier =>
      earlier.run &&
      verdictOf(earlier.run) === 'fail' &&
      isOfApp(earlier.run.startUrl ?? appUrl) &&
      !wasRunAgain(turn, earlier),
  );
  const areOutdated = await Promise.all(failing.map(child => isOutdated(runtime, child)));
  return failing.filter((_, place) => !areOutdated[place]);
}

/** Plans also run from their own pages and in other chats, and some are deleted. False where nobody can tell. */
async function isOutdated(runtime: LeadAgent, { planId = '', endTime = 0 }: ChildState): Promise<boolean> {
  const plan = await runtime.baseDeps.testPlanV2Repo?.get?.(planId).catch(() => undefined);
  const verdict = await lastVerdictElsewhere(runtime, planId, endTime);
  return plan === null || (verdict !== undefined && verdict !== 'fail');
}

export async function lastVerdictElsewhere(
  { baseDeps, sessionId }: LeadAgent,
  planId: string,
  since: number,
): Promise<RunVerdict | undefined> {
  const runs = (await baseDeps.testPlanV2RunRepo?.list?.(planId).catch(() => [])) ?? [];
  return runs
    .filter(run => run.createdAt > since && !run.sessionId.startsWith(`${sessionId}:`))
    .map(run => runVerdict(run))
    .find(isDecisive);
}
