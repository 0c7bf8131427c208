// Saved plans that failed before, here or on their own pages, speak against a release of the same app, whatever was tested
// since, until they pass or are gone. Who has dismissed what they show has judged that already.
import { type ChatSession, hasPassed, isDecisive, runVerdict } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { lastRunElsewhere, latestRuns } from '../chat/runsElsewhere.ts';
import { areInOnePlace, verdictOf } from '../chat/runsInWords.ts';
import type { LeadAgent } from '../lead.ts';
import { readApp } from './places.ts';
import { wasRunAgain } from './sameWork.ts';

export async function failingRuns(runtime: LeadAgent, session: ChatSession): Promise<ChildState[]> {
  const { turn } = runtime;
  const runs = await latestRuns(runtime, session);
  const failed = runs.filter(({ run }) => run && verdictOf(run) === 'fail' && !run.dismissedCauses?.length);
  const places = failed.map(({ run }) => run?.startUrl);
  const isOfApp = await readApp(runtime, session, places);
  const failing = failed.filter((_, index) => isOfApp(places[index]));
  const open = failing.filter(child => !wasRunAgain(turn, child));
  const areSettled = await Promise.all(
    open.map(async child => (await isGone(runtime, child)) || (await isMended(runtime, session, child))),
  );
  return open.filter((_, place) => !areSettled[place]).map(child => placed(child, session));
}

/** What fails on staging may be fine in production, so it is told where that was. */
function placed(child: ChildState, { config: { initialUrl } }: ChatSession): ChildState {
  const { label, run } = child;
  const host = URL.parse(run?.startUrl ?? '')?.host ?? '';
  const isTold = areInOnePlace(run?.startUrl, initialUrl) || label.includes(host);
  return isTold ? child : { ...child, label: `${label} at ${host}` };
}

/**
 * What has failed where this chat tests has to pass there. A preview may be gone by now, and would hold back each later one,
 * so what has failed elsewhere is settled by a pass anywhere.
 */
async function isMended(
  runtime: LeadAgent,
  { config: { initialUrl } }: ChatSession,
  { planId = '', label, startTime, run }: ChildState,
): Promise<boolean> {
  const address = areInOnePlace(run?.startUrl, initialUrl) ? initialUrl : undefined;
  const { earlierRuns, childStates } = runtime.turn;
  const own = [...earlierRuns, ...childStates.values()].findLast(
    later =>
      later.planId === planId &&
      later.label === label &&
      later.run &&
      isDecisive(verdictOf(later.run)) &&
      areInOnePlace(later.run.startUrl, address),
  );
  if (own?.run && own.startTime > startTime && hasPassed(verdictOf(own.run))) return true;
  const last = await lastRunElsewhere(runtime, planId, { address, runId: run?.id, since: startTime });
  return last !== undefined && hasPassed(runVerdict(last));
}

/** False where nobody can tell. */
const isGone = async ({ baseDeps }: LeadAgent, { planId = '' }: ChildState): Promise<boolean> =>
  (await baseDeps.testPlanV2Repo?.get?.(planId).catch(() => undefined)) === null;
