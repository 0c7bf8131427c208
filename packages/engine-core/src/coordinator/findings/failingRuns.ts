// Saved plans that failed before, here or on their own pages, speak against a release of the same app, whatever was tested
// since, until they pass or are gone. Who has dismissed what they show has judged that already.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { asJudgedNow, standingFailures } from '../chat/runsElsewhere.ts';
import { areInOnePlace } from '../chat/runsInWords.ts';
import type { LeadAgent } from '../lead.ts';
import { readApp } from './places.ts';

export async function failingRuns(runtime: LeadAgent, session: ChatSession): Promise<ChildState[]> {
  const { earlierRuns, childStates } = runtime.turn;
  const failures = await standingFailures(runtime, session, [...earlierRuns, ...childStates.values()]);
  // Of what has failed in this turn the card tells by itself.
  const earlier = failures.filter(({ id }) => !childStates.has(id));
  const isOfApp = await readApp(
    runtime,
    session,
    earlier.map(({ run }) => run?.startUrl),
  );
  const failing = earlier.filter(({ run }) => isOfApp(run?.startUrl));
  const judged = await asJudgedNow(runtime, session, failing);
  return judged.filter(({ run }) => !run?.dismissedCauses?.length).map(child => placed(child, session));
}

/** What fails on staging may be fine in production, so it is told where that was. */
function placed(child: ChildState, { config: { initialUrl } }: ChatSession): ChildState {
  const { label, run } = child;
  const host = URL.parse(run?.startUrl ?? '')?.host ?? '';
  const isTold = areInOnePlace(run?.startUrl, initialUrl) || label.includes(host);
  return isTold ? child : { ...child, label: `${label} at ${host}` };
}
