/*
 * Drives the functions that write a run's record against an in-memory store and checks what the
 * store, the listeners and the sink get to see. Most tests take a run from beginRun, whose record
 * is already stored as "run", and then call beginStep, book and closeRecord directly, without a
 * model. Where the store has to be slow or broken, atMoment delays or fails its calls, and fake
 * timers pass the waiting time.
 */
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { pause } from '../ground/abort.ts';
import { newRunner } from './runner.fixture.ts';
import { beginStep, book, closeRecord, type RunOutcome } from './runRecord.ts';

const PASSED: RunOutcome = {
  status: 'passed',
  terminationReason: 'completed',
  summary: 'All is well.',
  stepResults: [{ stepIndex: 1, status: 'passed' }],
  message: { text: 'Test passed. All is well.', actionName: 'run_complete' },
};
/**
 * Has no stepResults, so book fills them in from the steps of the run.
 */
const FAILED: RunOutcome = { status: 'error', terminationReason: 'error', summary: 'The model is gone.' };

test('the first outcome stands, whatever comes later', async () => {
  const runner = newRunner();
  const run = runner.beginRun();
  expect(await book(run, PASSED)).toBe(true);
  expect(await book(run, FAILED)).toBe(false);
  await closeRecord(run, { videoUrl: 'https://videos.test/1' });
  expect(runner.store.runs.get('run')).toMatchObject({
    status: 'passed',
    terminationReason: 'completed',
    stepResults: PASSED.stepResults,
    videoUrl: 'https://videos.test/1',
    messages: [{ text: 'Test passed. All is well.', runId: 'run' }],
  });
  // One event comes from book and one from closeRecord, while the refused outcome brings none. The
  // verdict for the sink is sent by book alone, hence a single user_action.
  expect(runner.completed.map(({ status }) => status)).toEqual(['passed', 'passed']);
  const verdicts = runner.sinkEvents.filter(event => event.kind === 'user_action');
  expect(verdicts).toHaveLength(1);
});

test('a verdict that comes after a stop does not count', async () => {
  const runner = newRunner();
  const run = runner.beginRun();
  runner.runtime.runState.beginStop('user_stopped');
  expect(await book(run, PASSED)).toBe(false);
  // After a stop only "passed" and "failed" are refused, as judgements made by half. A
  // cancellation judges nothing and is booked.
  expect(await book(run, { status: 'cancelled', terminationReason: 'user_stopped' })).toBe(true);
  expect(runner.store.runs.get('run')?.status).toBe('cancelled');
});

test('a store that fails or hangs keeps the verdict from nobody', async () => {
  vi.useFakeTimers();
  for (const failure of [() => Promise.reject(new Error('Disk full')), () => new Promise(() => {})]) {
    const runner = newRunner({ atMoment: failure });
    const booked = book(runner.beginRun(), PASSED);
    // Storing and telling the chat may each take up to STORE_PATIENCE_MS, and 2 × 5000 covers
    // both.
    await vi.advanceTimersByTimeAsync(10_000);
    await booked;
    expect(runner.completed).toMatchObject([{ status: 'passed', stepResults: PASSED.stepResults }]);
  }
  vi.useRealTimers();
});

test.each([0, 30_000])(
  'every new step is written, and a write that takes %i ms never undoes a verdict',
  async milliseconds => {
    vi.useFakeTimers();
    let writes = 0;
    const runner = newRunner({
      // Only the first write is slow. At 30_000 ms, the queue gives up on it after 5000 and writes
      // again, which makes the count 2. When the first one arrives it still holds count 1, and as
      // 2 > 1 the record is stored once more. The 40_000 below reach past that.
      atMoment: name => (name === 'runs.upsert' && ++writes === 1 ? pause(milliseconds) : undefined),
    });
    const run = runner.beginRun();
    run.record.updatedAt = 1;
    beginStep(run, run.step(2)!);
    expect(run.record.updatedAt).toBeGreaterThanOrEqual(run.step(2)!.startedAt!);
    const booked = book(run, PASSED);
    await vi.advanceTimersByTimeAsync(40_000);
    await booked;
    expect(runner.store.runs.get('run')?.status).toBe('passed');
    vi.useRealTimers();
  },
);

test('a run that stays on one step for long shows that it lives', async () => {
  const runner = newRunner();
  const run = runner.beginRun();
  // A time far in the past makes the silence longer than the 60_000 ms that showLife allows, so
  // the next call has to write.
  run.record.updatedAt = 1;
  await runner.call('screenshot');
  expect(runner.store.runs.get('run')!.updatedAt).toBeGreaterThan(1);
});

// The columns are the steps that acted, the step begun last, the expected statuses and the number
// of rows marked as reached. With 1, 2 and 4 acted and 3 begun, the warning falls on 4, the later
// one, and all four rows are reached. With only 1 acted and 3 begun, it falls on 3, and three are.
test.each([
  ['the last step that acted', [1, 2, 4], 3, ['skipped', 'skipped', 'skipped', 'warning'], 4],
  ['a later step that was only begun', [1], 3, ['skipped', 'skipped', 'warning', 'skipped'], 3],
  ['nothing when no step acted', [], 3, ['skipped', 'skipped', 'skipped', 'skipped'], 0],
])('a run that nobody judged tells how far it came: %s', async (_name, acted, current, statuses, reached) => {
  const runner = newRunner();
  const run = runner.beginRun();
  for (const index of acted) run.step(index)!.actions = 1;
  beginStep(run, run.step(current)!);
  // For an outcome with status "error" and no errorMessage, book takes over the summary, which is
  // checked below.
  await book(run, FAILED);
  const { stepResults, errorMessage } = runner.store.runs.get('run') as TestPlanV2Run;
  expect(errorMessage).toBe('The model is gone.');
  expect(stepResults?.map(({ status }) => status)).toEqual(statuses);
  expect(stepResults?.filter(row => row.reached)).toHaveLength(reached);
});
