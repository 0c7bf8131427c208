// Saved plans that failed before, here or on their own pages, speak against a release of the same app, whatever was tested
// since, until they pass or are gone.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { latestRuns } from '../chat/runsElsewhere.ts';
import { verdictOf } from '../chat/runsInWords.ts';
import type { LeadAgent } from '../lead.ts';
import { isOfApp } from './places.ts';
import { wasRunAgain } from './sameWork.ts';

export async function failingRuns(runtime: LeadAgent, session: ChatSession): Promise<ChildState[]> {
  const { turn } = runtime;
  const runs = await latestRuns(runtime, session);
  const failing = runs.filter(
    ({ run }) => run && verdictOf(run) === 'fail' && isOfApp(runtime, session, run.startUrl),
  );
  const open = failing.filter(child => !wasRunAgain(turn, child));
  const areGone = await Promise.all(open.map(child => isGone(runtime, child)));
  return open.filter((_, place) => !areGone[place]);
}

/** False where nobody can tell. */
const isGone = async ({ baseDeps }: LeadAgent, { planId = '' }: ChildState): Promise<boolean> =>
  (await baseDeps.testPlanV2Repo?.get?.(planId).catch(() => undefined)) === null;
