// How saved plans fared stands in the records of their runs. The model explains it, and never counts.
import type { RunVerdict, TraceEntry } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { inSentences } from '../../reading/words.ts';
import { asItFaresNow } from '../chat/runsElsewhere.ts';
import {
  describeRuns,
  isDecided,
  isRepeatedBy,
  labelOfRun,
  nameOfPlan,
  verdictOf,
} from '../chat/runsInWords.ts';
import { keepRunsTold } from '../chat/unfinishedWork.ts';
import { resultsEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';

const isNewRun = ({ type, isEarlier }: ChildState): boolean => type === 'runner' && !isEarlier;

/** Tells the model, once all runs so far have ended, what the user will read below its words. */
export async function takeInRunCounts(runtime: LeadAgent, trace: TraceEntry[]): Promise<void> {
  const { turn } = runtime;
  const runners = [...turn.childStates.values()].filter(isNewRun);
  const areAllDone = runners.every(({ endTime }) => endTime !== undefined);
  if (turn.signal.aborted || !areAllDone || runners.length === turn.countedRuns) return;
  turn.countedRuns = runners.length;
  // The user may have written on, or stopped, before anybody told how the first ones ended.
  const left = turn.earlierRuns.filter(
    earlier => earlier.isUntold && isDecided(earlier) && !runners.some(later => isRepeatedBy(earlier, later)),
  );
  const untold = await Promise.all(left.map(earlier => asItFaresNow(runtime, earlier)));
  const told = untold.length > 0 ? `Before your latest message: ${describeRuns(untold)}` : '';
  const again = tellPassedAgain([...untold, ...runners]);
  turn.runCounts = inSentences([told, describeRuns(runners, turn.layout), again]);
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

/** "3 passed" reads as if that were all. */
function tellNotRun({ untestedAreas }: CoordinatorTurn): string {
  const plans = [...untestedAreas].flatMap(([area, reason]) =>
    area.startsWith(labelOfRun('')) ? `${nameOfPlan({ label: area })} (${reason})` : [],
  );
  return plans.length > 0 ? `Not run: ${plans.join(', ')}.` : '';
}

/** The last word is true, whatever the model has made of it. */
export async function tellRunCounts(runtime: LeadAgent): Promise<void> {
  const { turn } = runtime;
  const { signal, runCounts, childStates, countedRuns } = turn;
  if (signal.aborted) return;
  const text = inSentences([runCounts, tellNotRun(turn)]);
  if (!text) return;
  await postModelMessage(runtime, { text });
  const runs = [...childStates.values()].filter(isNewRun);
  // A turn that fails in the middle has not counted them all.
  if (runCounts && runs.length === countedRuns) await keepRunsTold(runtime);
  // "Run it" says nothing to a later chat that is to do the same.
  const scenarios = runs.map(({ label }) => label);
  turn.findings ??= { summary: text, scenarios, issues: [], areas: [] };
}
