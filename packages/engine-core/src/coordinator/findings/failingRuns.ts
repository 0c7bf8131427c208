// Saved plans that failed in earlier turns speak against a release of the same app, whatever was tested since, until they
// pass or are gone.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { asItFaresNow } from '../chat/runsElsewhere.ts';
import { verdictOf } from '../chat/runsInWords.ts';
import { isOfSameProduct } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { domainOf } from './places.ts';
import { wasRunAgain } from './sameWork.ts';

export async function failingRuns(runtime: LeadAgent, session: ChatSession): Promise<ChildState[]> {
  const { turn } = runtime;
  const { initialUrl: appUrl = '' } = session.config;
  const isOfApp = (url: string) =>
    isOfSameProduct(runtime, session, url) ?? domainOf(url) === domainOf(appUrl);
  const runs = await Promise.all(turn.earlierRuns.map(child => asItFaresNow(runtime, child)));
  const failing = runs.filter(
    ({ run }) => run && verdictOf(run) === 'fail' && isOfApp(run.startUrl ?? appUrl),
  );
  const open = failing.filter(child => !wasRunAgain(turn, child));
  const areGone = await Promise.all(open.map(child => isGone(runtime, child)));
  return open.filter((_, place) => !areGone[place]);
}

/** False where nobody can tell. */
const isGone = async ({ baseDeps }: LeadAgent, { planId = '' }: ChildState): Promise<boolean> =>
  (await baseDeps.testPlanV2Repo?.get?.(planId).catch(() => undefined)) === null;
