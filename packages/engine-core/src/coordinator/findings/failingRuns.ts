// Saved plans that failed before, here or on their own pages, speak against a release of the same app, whatever was tested
// since, until they pass or are gone. Who has dismissed what they show has judged that already.
import { type ChatSession, hasPassed, runVerdict } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { asPlacedRun, lastRunElsewhere, latestRuns, type PlacedRun } from '../chat/runsElsewhere.ts';
import { areInOnePlace, isDecided, verdictOf } from '../chat/runsInWords.ts';
import { areInOneSize } from '../chat/settledFailures.ts';
import type { LeadAgent } from '../lead.ts';
import { readApp } from './places.ts';

export async function failingRuns(runtime: LeadAgent, session: ChatSession): Promise<ChildState[]> {
  const { turn } = runtime;
  const runs = await latestRuns(runtime, session);
  const failed = runs.filter(({ run }) => run && verdictOf(run) === 'fail' && !run.dismissedCauses?.length);
  const places = failed.map(({ run }) => run?.startUrl);
  const isOfApp = await readApp(runtime, session, places);
  const failing = failed.filter((_, index) => isOfApp(places[index]));
  const own = [...turn.earlierRuns, ...turn.childStates.values()].filter(isDecided);
  const runsHere = await Promise.all(own.map(child => asPlacedRun(runtime, child)));
  const areSettled = await Promise.all(failing.map(child => isSettled(runtime, session, child, runsHere)));
  return failing.filter((_, place) => !areSettled[place]).map(child => placed(child, session));
}

/** What fails on staging may be fine in production, so it is told where that was. */
function placed(child: ChildState, { config: { initialUrl } }: ChatSession): ChildState {
  const { label, run } = child;
  const host = URL.parse(run?.startUrl ?? '')?.host ?? '';
  const isTold = areInOnePlace(run?.startUrl, initialUrl) || label.includes(host);
  return isTold ? child : { ...child, label: `${label} at ${host}` };
}

/**
 * What has failed where this chat tests has to pass there, and in the same size. A preview may be gone by now, and would hold
 * back each later one, so what has failed elsewhere is settled by a pass anywhere. Of what fails again in this turn the card
 * tells by itself.
 */
async function isSettled(
  runtime: LeadAgent,
  { config: { initialUrl } }: ChatSession,
  failure: ChildState,
  runsHere: readonly PlacedRun[],
): Promise<boolean> {
  const { planId = '', startTime, run } = failure;
  const { place, layout } = await asPlacedRun(runtime, failure);
  const same = runsHere.filter(later => later.planId === planId && areInOneSize(later.layout, layout));
  const { childStates } = runtime.turn;
  if (same.some(later => childStates.has(later.id) && areInOnePlace(later.place, place))) return true;
  const address = areInOnePlace(place, initialUrl) ? initialUrl : undefined;
  const own = same.findLast(later => areInOnePlace(later.place, address));
  if (own?.run && own.startTime > startTime && hasPassed(verdictOf(own.run))) return true;
  const last = await lastRunElsewhere(runtime, planId, { address, runId: run?.id, since: startTime });
  return last !== undefined && hasPassed(runVerdict(last));
}
