// How saved plans fared stands in the records of their runs. The model explains it, and never counts.
import type { RunVerdict, TraceEntry } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { inSentences } from '../../reading/words.ts';
import { describeRuns, isRepeatedBy, nameOfPlan, verdictOf } from '../chat/runsInWords.ts';
import { resultsEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';

const isNewRun = ({ type, isEarlier }: ChildState): boolean => type === 'runner' && !isEarlier;

/** Tells the model, once all runs so far have ended, what the user will read below its words. */
export function takeInRunCounts({ turn }: LeadAgent, trace: TraceEntry[]): void {
  const runners = [...turn.childStates.values()].filter(isNewRun);
  const areAllDone = runners.every(({ endTime }) => endTime !== undefined);
  if (turn.signal.aborted || !areAllDone || runners.length === turn.countedRuns) return;
  turn.countedRuns = runners.length;
  turn.runCounts = inSentences([describeRuns(runners, turn.layout), tellPassedAgain(runners)]);
  trace.push(
    resultsEntry([
      `Below your words the user reads: "${turn.runCounts}" Do not count again: explain what did not pass.`,
    ]),
  );
}

/** What another run had caused is gone when the plan runs alone. */
function tellPassedAgain(runners: readonly ChildState[]): string {
  const hasEndedIn = (verdict: RunVerdict, { run }: ChildState) => run && verdictOf(run) === verdict;
  const passed = runners.filter(
    (child, place) =>
      hasEndedIn('fail', child) &&
      runners.slice(place + 1).some(later => isRepeatedBy(child, later) && hasEndedIn('pass', later)),
  );
  const names = [...new Set(passed.map(nameOfPlan))].join(', ');
  return names && `Passed when it ran again: ${names}.`;
}

/** The last word is true, whatever the model has made of it. */
export async function tellRunCounts(runtime: LeadAgent): Promise<void> {
  const { turn } = runtime;
  const { signal, runCounts: text, childStates } = turn;
  if (!text || signal.aborted) return;
  await postModelMessage(runtime, { text });
  // "Run it" says nothing to a later chat that is to do the same.
  const scenarios = [...childStates.values()].filter(isNewRun).map(({ label }) => label);
  turn.findings ??= { summary: text, scenarios, issues: [], areas: [] };
}
