// Questions to judges, who may be slow or fail.

import type { MeteringContext } from '../../../contracts/metering.ts';
import { messageOf } from '../../../errors/errorText.ts';
import { unlessAborted, within } from '../../../ground/abort.ts';
import { keepsTime } from '../../../llm/asides.ts';
import { ownNotes, type PlanRun } from '../../planRun.ts';

/** The user waits for the verdict meanwhile. A stage asks all its questions at once, so it takes no longer either. */
const PATIENCE_MS = 15_000;
/**
 * The app's own models end each question in time, without what it waits for its turn: on a slow machine of the user's that
 * can be minutes. But whoever has lost a question never answers it, and the run has to end all the same.
 */
const LONGEST_WAIT_MS = 15 * 60_000;

const notes = ownNotes(() => ({ answers: new Map<string, Promise<unknown>>() }));

/**
 * Nothing when the judge fails or takes too long. A report that comes again gets the same answer, but a failure is none:
 * then the judge is asked anew. `question` has to tell all questions of a run apart.
 */
export function askOnce<Answer>(
  run: PlanRun,
  question: string,
  ask: (meter: MeteringContext) => Promise<Answer>,
  patienceMs = PATIENCE_MS,
): Promise<Answer | undefined> {
  const { runtime, signal } = run;
  const { answers } = notes(run);
  const inTime = async () => {
    const answer = unlessAborted(signal, () => ask(runtime.sessionAuxMeter())).then(value => ({ value }));
    const given = await within(keepsTime(runtime.model) ? LONGEST_WAIT_MS : patienceMs, answer);
    if (!given) throw new Error('The judge took too long');
    return given.value;
  };
  const failed = (error: unknown) => {
    answers.delete(question);
    if (signal.aborted) throw error;
    runtime.log('warn', 'RunnerRuntime', 'judge_failed', { error: messageOf(error) });
    return undefined;
  };
  const answer = answers.get(question) ?? inTime().catch(failed);
  answers.set(question, answer);
  return answer as Promise<Answer | undefined>;
}
