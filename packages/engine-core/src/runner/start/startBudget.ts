// All stages of a start share one span of time.
import { unlessAborted, within } from '../../ground/abort.ts';
import { ownNotes, type PlanRun } from '../planRun.ts';

const START_PATIENCE_MS = 45_000;

/** The stage did not end in time. */
export class RunnerStartupFailureError extends Error {
  override readonly name = 'RunnerStartupFailureError';
  readonly stage: string;

  constructor(stage: string, limitMs: number) {
    super(
      `Saved test-plan startup failed before runner work began: ${stage} did not finish within ${Math.round(limitMs / 1000)}s. No browser or LLM actions were attempted.`,
    );
    this.stage = stage;
  }
}

const notes = ownNotes(() => ({
  endsAt: Date.now() + START_PATIENCE_MS,
  underWay: new Set<PromiseLike<unknown>>(),
}));

/** Ends with the run, with the budget, or with a limit of the stage's own, which costs the others nothing. */
export async function withinBudget(
  run: PlanRun,
  stage: string,
  work: () => PromiseLike<unknown>,
  limitMs?: number,
): Promise<void> {
  const budget = notes(run);
  const startedAt = Date.now();
  const untilStopped = unlessAborted(run.signal, () => {
    const working = work();
    budget.underWay.add(working);
    const settle = () => void budget.underWay.delete(working);
    working.then(settle, settle);
    return working;
  });
  const isDone = await within(
    limitMs ?? budget.endsAt - startedAt,
    untilStopped.then(() => true),
  );
  if (limitMs) budget.endsAt += Date.now() - startedAt;
  if (!isDone) throw new RunnerStartupFailureError(stage, limitMs ?? START_PATIENCE_MS);
}

/** Stages that were given up go on all the same, and may yet open a browser or hand passwords to it. */
export const stagesUnderWay = (run: PlanRun): PromiseLike<unknown>[] => [...notes(run).underWay];
