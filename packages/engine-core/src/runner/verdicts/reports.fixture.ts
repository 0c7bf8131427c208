// Reports to judge: a run whose steps have been looked at, and a model that insists on what it says.
import type { PlanStep, StepStatus } from '@zorvanta/shared-types';
import { vi } from 'vitest';
import { comparePages, type Said } from '../../../../../tests/stand/model/passJudge.ts';
import type { ISupervisorService } from '../../contracts/services.ts';
import type { ModelCallOptions } from '../../llm/modelClient.ts';
import { textOf } from '../../runtime/runtime.fixture.ts';
import { recordLook } from '../evidence/observations.ts';
import type { PlanRun } from '../planRun.ts';
import { type Answer, callTool, type FakePage, newRunner, type RunnerOptions } from '../runner.fixture.ts';
import { beginStep } from '../runRecord.ts';

export const cart = (total: string): Record<string, FakePage> => ({
  '/': {
    outline: `- heading "Your cart"\n- listitem: "Brass lamp"\n- paragraph: "Total ${total}"\n- button "Pay"`,
  },
});
export const verify = (...criteria: NonNullable<PlanStep['criteria']>): PlanStep => ({
  type: 'verify',
  text: 'Check the cart',
  criteria,
});
export const TOTAL = { check: 'The total is right', expectedValue: '€435.00' };
export const LAMP = { check: 'The lamp is listed' };

export interface Row {
  stepIndex: number;
  status?: StepStatus;
  note?: string;
  criteriaResults?: object[];
}
export const grade = (criterionIndex: number, note = '', more: object = {}) => ({
  criterionIndex,
  check: '',
  passed: true,
  note,
  ...more,
});
export const row = (stepIndex: number, ...criteriaResults: object[]): Row => ({
  stepIndex,
  status: 'passed',
  criteriaResults,
});

type Runner = ReturnType<typeof newRunner>;

export async function look(runner: Runner): Promise<void> {
  const call = { name: 'snapshot', args: {} };
  const context = runner.context();
  const result = await runner.runtime.actionPaths.executeAction(call, context);
  recordLook(runner.runtime.run!, call, context, result);
}

/** A run whose checks have all been looked at. */
export async function lookedAt(runner: Runner): Promise<PlanRun> {
  const run = runner.beginRun();
  for (const step of run.steps) {
    beginStep(run, step);
    if (step.isVerify) await look(runner);
  }
  return run;
}

/** A judge of passes who compares the pages, and knows better of some checks. */
export const judging = (said: readonly Said[] = []): Pick<RunnerOptions, 'question'> => ({
  question: ({ prompt }) => answerReview(prompt, said),
});

/** What he says of a check that there is not, he says all the same. */
export function answerReview(prompt: ModelCallOptions['prompt'], said: readonly Said[] = []): Answer {
  const question = textOf(prompt);
  const { answers, error } = comparePages(question, ({ check }) => said.find(each => each.check === check));
  const strays = said.filter(({ check }) => !answers.some(each => each.check === check));
  return callTool('return_answer', { answers: [...answers, ...strays], error });
}

const SUPERVISED = { supervisorService: {} as ISupervisorService };

/** Its model sends the same report until somebody takes it. */
export async function insist(
  { steps, pages = cart('€435.00'), deps, ...options }: RunnerOptions,
  stepResults: Row[],
  { status = 'passed', during }: { status?: string; during?(run: PlanRun): void } = {},
) {
  const judged = { ...judging(), ...options, deps: { ...SUPERVISED, ...deps } };
  const runner = newRunner({ steps, pages, ...judged });
  const run = await lookedAt(runner);
  during?.(run);
  const answers: unknown[] = [];
  const args = { status, summary: 'All is well.', stepResults };
  while (run.record.status === 'running' && answers.length < 9) {
    answers.push((await runner.call('run_complete', args)).response.status);
  }
  const rows = run.record.stepResults!;
  return { runner, run: run.record, rows, statuses: rows.map(each => each.status), answers };
}

/** Goes from one timer to the next as soon as the work waits for it. Tells how long that would have taken. */
export async function withoutWaiting<Outcome>(
  work: () => Promise<Outcome>,
): Promise<{ outcome: Outcome; seconds: number }> {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    const start = Date.now();
    let hasEnded = false;
    const ending = work().finally(() => {
      hasEnded = true;
    });
    while (!hasEnded) await vi.advanceTimersToNextTimerAsync();
    return { outcome: await ending, seconds: (Date.now() - start) / 1000 };
  } finally {
    vi.useRealTimers();
  }
}
