// How saved plans fared stands in the records of their runs. The model explains it, and never counts.
import type { TraceEntry } from '@zorvanta/shared-types';
import { postModelMessage } from '../../ground/postMessage.ts';
import { describeRuns } from '../chat/runsInWords.ts';
import { resultsEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';

/** Tells the model, once all runs so far have ended, what the user will read below its words. */
export function takeInRunCounts({ turn }: LeadAgent, trace: TraceEntry[]): void {
  const runners = [...turn.childStates.values()].filter(
    ({ type, isEarlier }) => type === 'runner' && !isEarlier,
  );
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
  const { signal, runCounts: text } = runtime.turn;
  if (text && !signal.aborted) await postModelMessage(runtime, { text });
}
