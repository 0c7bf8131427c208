// How saved plans fared stands in the records of their runs. The model explains it, and never counts.
import type { TraceEntry } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { describeRuns } from '../chat/runsInWords.ts';
import { resultsEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';

const isNewRun = ({ type, isEarlier }: ChildState): boolean => type === 'runner' && !isEarlier;

/** Tells the model, once all runs so far have ended, what the user will read below its words. */
export function takeInRunCounts({ turn }: LeadAgent, trace: TraceEntry[]): void {
  const runners = [...turn.childStates.values()].filter(isNewRun);
  const areAllDone = runners.every(({ endTime }) => endTime !== undefined);
  if (turn.signal.aborted || !areAllDone || runners.length === turn.countedRuns) return;
  turn.countedRuns = runners.length;
  turn.runCounts = describeRuns(runners, turn.layout);
  trace.push(
    resultsEntry([
      `Below your words the user reads: "${turn.runCounts}" Do not count again: explain what did not pass.`,
    ]),
  );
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
