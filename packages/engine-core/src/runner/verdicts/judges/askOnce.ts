// Questions to judges, who may be slow or fail.
import { unlessAborted, within } from '../../../abort.ts';
import type { MeteringContext } from '../../../contracts/metering.ts';
import { messageOf } from '../../../errors/errorText.ts';
import { ownNotes, type PlanRun } from '../../planRun.ts';

/** The user waits for the verdict meanwhile. */
const PATIENCE_MS = 15_000;

const notes = ownNotes(() => ({ answers: new Map<string, Promise<unknown>>() }));

/**
 * Nothing when the judge fails or takes too long. A report that comes again gets the same answer, whatever it was.
 * `question` has to tell all questions of a run apart.
 */
export function askOnce<Answer>(
  run: PlanRun,
  question: string,
  ask: (meter: MeteringContext) => Promise<Answer>,
  patienceMs = PATIENCE_MS,
): Promise<Answer | undefined> {
  const { answers } = notes(run);
  const answer = answers.get(question) ?? answerOf(run, ask, patienceMs);
  answers.set(question, answer);
  return answer as Promise<Answer | undefined>;
}

async function answerOf<Answer>(
  { runtime, signal }: PlanRun,
  ask: (meter: MeteringContext) => Promise<Answer>,
  patienceMs: number,
): Promise<Answer | undefined> {
  try {
    return await within(
      patienceMs,
      unlessAborted(signal, () => ask(runtime.sessionAuxMeter())),
    );
  } catch (error) {
    if (signal.aborted) throw error;
    runtime.log('warn', 'RunnerRuntime', 'judge_failed', { error: messageOf(error) });
    return undefined;
  }
}
