// How saved plans fared stands in the records of their runs. The model explains it, and never counts.
import type { RunVerdict, TraceEntry } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { resultsEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';
import { verdictOf } from './child/testedAreas.ts';

/** Tells the user once all runs so far have ended, before the model speaks of them. */
export async function tellRunCounts(runtime: LeadAgent, trace: TraceEntry[]): Promise<void> {
  const { turn } = runtime;
  const runners = [...turn.childStates.values()].filter(
    ({ type, isEarlier }) => type === 'runner' && !isEarlier,
  );
  const areAllDone = runners.every(({ endTime }) => endTime !== undefined);
  if (turn.signal.aborted || !areAllDone || runners.length === turn.toldRuns) return;
  turn.toldRuns = runners.length;
  const text = describeRuns(runners);
  await postModelMessage(runtime, { text });
  trace.push(
    resultsEntry([`The user has just read: "${text}" Do not count again: explain what did not pass.`]),
  );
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
    const names = those.map(({ label }) => label.replace(/^Run: /, '')).join(', ');
    return those.length > 0 ? `${those.length} ${outcome}${isNamed ? ` (${names})` : ''}` : [];
  };
  const parts = [
    count('passed', false),
    count('passed with warnings'),
    count('failed'),
    count(NO_VERDICT),
  ].flat();
  return `Saved plans: ${parts.join(', ')}.`;
}
