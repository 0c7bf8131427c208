/*
 * Checks how the gate hands out its slots, with calls that run until the test ends them. Fake
 * timers let the two minutes in the queue pass at once. A test begins several calls on one gate,
 * ends or fails some, and looks at which others have started.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { LLM_QUEUE_TIMEOUT_MS, LlmGate } from './llmGate.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Starts a call that ends when it is told to. */
function begin(gate: LlmGate) {
  const work = Promise.withResolvers<void>();
  const call = { started: false, end: work.resolve, fail: work.reject, done: Promise.resolve() };
  call.done = gate.withLlmSlot(() => {
    call.started = true;
    return work.promise;
  });
  // Marks a rejection as handled, since some tests look at it late or not at all. Whoever awaits
  // `done` still gets the error.
  call.done.catch(() => {});
  return call;
}

it('lets two calls run and the others follow in their order, also after a failure', async () => {
  const gate = new LlmGate();
  const calls = [1, 2, 3, 4, 5].map(() => begin(gate));
  const started = async () => {
    // Moves no time, but lets pending promises settle, so that a freed slot has reached the next
    // call before the count.
    await vi.advanceTimersByTimeAsync(0);
    return calls.filter(call => call.started).length;
  };
  expect(await started()).toBe(2);
  calls[1]!.fail(new Error('refused'));
  expect(await started()).toBe(3);
  calls[0]!.end();
  expect(await started()).toBe(4);
  expect(gate.llmActiveCount).toBe(2);
  // Ending the first two again changes nothing, as a promise settles once.
  for (const call of calls) call.end();
  await Promise.allSettled(calls.map(call => call.done));
  expect(gate.llmActiveCount).toBe(0);
});

it('gives up a call that waits too long, and the next slot goes to the one behind it', async () => {
  const gate = new LlmGate();
  const [first, , late] = [begin(gate), begin(gate), begin(gate)];
  // `late` has waited 119,999 ms when `behind` joins, so the next millisecond ends the wait of
  // `late` alone.
  await vi.advanceTimersByTimeAsync(LLM_QUEUE_TIMEOUT_MS - 1);
  const behind = begin(gate);
  await vi.advanceTimersByTimeAsync(1);
  await expect(late.done).rejects.toThrow('LLM request queued too long (timeout)');
  first.end();
  await vi.advanceTimersByTimeAsync(LLM_QUEUE_TIMEOUT_MS);
  expect([late.started, behind.started]).toEqual([false, true]);
});
