// How saved plans fared stands in the records of their runs. The model explains it, and never counts.
import type { RunVerdict, TraceEntry } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { resultsEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';
import { verdictOf } from './child/testedAreas.ts';

/** Tells the model, once all runs so far have ended, what the user will read below its words. */
export function takeInRunCounts({ turn }: LeadAgent, trace: TraceEntry[]): void {
  const runners = [...turn.childStates.values()].filter(
    ({ type, isEarlier }) => type === 'runner' && !isEarlier,
  );
  const areAllDone = runners.every(({ endTime }) => endTime !== undefined);
  if (turn.signal.aborted || !areAllDone || runners.length === turn.countedRuns) return;
  turn.countedRuns = runners.length;
  turn.runCounts = describeRuns(runners);
  trace.push(
    resultsEntry([
      `Below your words the user reads: "${turn.runCounts}" Do not count again: explain what did not pass.`,
    ]),
  );
}

/** The last word is true, whatever the model has made of it. */
export async function tellRunCounts(runtime: LeadAgent): Promise<void> {
  const { signal, runCounts: text } = runtime.turn;
  if (text && !signal.aborted) await postModelMessage(runtime, { text });
}

const NO_VERDICT = 'came to no verdict';
const OUTCOMES: Partial<Record<RunVerdict, string>> = {
  pass: 'passed',
  warned: 'passed with warnings',
  fail: 'failed',
};

function describeRuns(runners: readonly ChildState[]): string {
  const outcomes = Map.groupBy(runners, ({ run }) => (run && OUTCOMES[verdictOf(run)]) || NO_VERDICT);
  const count = (outcome: string, isNamed = true) => {
    const those = outcomes.get(outcome) ?? [];
    const names = new Set(those.map(({ label }) => label.replace(/^Run: /, '')));
    return those.length > 0
      ? `${those.length} ${outcome}${isNamed ? ` (${[...names].join(', ')})` : ''}`
      : [];
  };
  const parts = [
    count('passed', false),
    count('passed with warnings'),
    count('failed'),
    count(NO_VERDICT),
  ].flat();
  // Not every plan names its address, and people release what stands at one.
  const places = new Set(runners.flatMap(({ run }) => URL.parse(run?.startUrl ?? '')?.host || []));
  return `Saved plans: ${parts.join(', ')}.${places.size > 0 ? ` App under test: ${[...places].join(', ')}.` : ''}`;
}
