import { expect, test, vi } from 'vitest';
import { evaluate } from '../grading/predicates/evaluate.ts';
import { type AssertionSeed, candidateToLogicalForm, projectToSeedReason } from './assertionSeeds.ts';
import { createTimestampedFrameSampler } from './frameSampler.ts';
import { type BatchEvent, type BatchPlan, type PlanOutcome, type RunPlan, runBatch } from './runBatch.ts';

const plansNamed = (...ids: string[]): BatchPlan[] => ids.map(id => ({ id, title: id }));
const passed: PlanOutcome = { status: 'passed' };

/** Each plan goes on until it is told how it ended. */
function heldRuns() {
  const under = new Map<string, PromiseWithResolvers<PlanOutcome>>();
  const runPlan: RunPlan = ({ id }) => {
    const end = Promise.withResolvers<PlanOutcome>();
    under.set(id, end);
    return end.promise;
  };
  const end = async (id: string, outcome = passed) => {
    under.get(id)!.resolve(outcome);
    under.delete(id);
    await new Promise(resolve => setTimeout(resolve));
  };
  return { runPlan, end, running: () => [...under.keys()].join('') };
}

test('plans in turn hand on what they have saved, and one that saved nothing takes nothing away', async () => {
  const memories: PlanOutcome['memory'][] = [{ a: '1' }, {}, { a: '1', b: '2' }, undefined];
  const runPlan = vi.fn<RunPlan>(async (_plan, { batchSeq = 0 }) => ({
    ...passed,
    memory: memories[batchSeq],
  }));
  const { status } = await runBatch(plansNamed('p', 'q', 'r', 's'), runPlan, { mode: 'sequential' });
  expect(status).toBe('completed');
  const given = runPlan.mock.calls.map(([, options]) => options.initialMemory);
  expect(given).toEqual([undefined, { a: '1' }, { a: '1' }, { a: '1', b: '2' }]);
});

test.each<[string, PlanOutcome['status'][], string]>([
  ['all passed', ['passed', 'passed'], 'completed'],
  ['all went wrong', ['error', 'error'], 'error'],
  ['one went wrong', ['passed', 'error'], 'partial'],
  ['one was stopped by itself', ['cancelled', 'passed'], 'partial'],
  ['no plans', [], 'completed'],
])('%s', async (_name, statuses, expected) => {
  for (const mode of ['sequential', 'parallel'] as const) {
    const events: BatchEvent['type'][] = [];
    const run: RunPlan = async (_plan, { batchSeq = 0 }) => ({ status: statuses[batchSeq]! });
    const ids = statuses.map((_, place) => `p${place}`);
    const result = await runBatch(plansNamed(...ids), run, { mode }, ({ type }) => events.push(type));
    expect(result.status).toBe(expected);
    expect([events[0], events.at(-1)]).toEqual(['batch:started', 'batch:finished']);
  }
});

test.each([
  [undefined, 'abc'],
  [0, 'a'],
  [9, 'abcde'],
])('with room for %s, %s begin side by side', async (concurrency, first) => {
  const { runPlan, end, running } = heldRuns();
  const ended = runBatch(plansNamed(...'abcdef'), runPlan, { mode: 'parallel', concurrency });
  await expect.poll(() => running()).toBe(first);
  while (running()) await end(running()[0]!);
  expect((await ended).planResults.map(({ testPlanId }) => testPlanId).join('')).toBe('abcdef');
});

test('what another plan has changed is no defect for those that run beside it', async () => {
  const toldIn = async (mode: 'sequential' | 'parallel', ids: string) => {
    const runPlan = vi.fn<RunPlan>(async () => passed);
    await runBatch(plansNamed(...ids), runPlan, { mode });
    return runPlan.mock.calls.filter(([, { otherAgents }]) => otherAgents?.includes('may be theirs')).length;
  };
  expect([await toldIn('parallel', 'ab'), await toldIn('parallel', 'a')]).toEqual([2, 0]);
  expect(await toldIn('sequential', 'ab')).toBe(0);
});

test('plans for a phone take turns while the others go on', async () => {
  const { runPlan, end, running } = heldRuns();
  const plans = plansNamed(...'abcd').map((plan, place) => ({ ...plan, needsPhone: place < 2 }));
  const ended = runBatch(plans, runPlan, { mode: 'parallel' });
  await expect.poll(() => [...running()].sort().join('')).toBe('acd');
  await end('a');
  expect(running()).toContain('b');
  while (running()) await end(running()[0]!);
  await ended;
});

test('after a stop nothing begins any more, and a plan that cannot start ends those in turn alone', async () => {
  for (const mode of ['sequential', 'parallel'] as const) {
    const { runPlan, end, running } = heldRuns();
    const stopping = new AbortController();
    const started: string[] = [];
    const options = { mode, concurrency: 1, abortSignal: stopping.signal };
    const ended = runBatch(plansNamed('a', 'b', 'c'), runPlan, options, event => {
      if (event.type === 'batch:plan-started') started.push(event.testPlanId);
    });
    await expect.poll(() => running()).toBe('a');
    stopping.abort();
    await end('a');
    expect((await ended).status).toBe('cancelled');
    expect(started).toEqual(['a']);
  }
  const broken: RunPlan = async ({ id }) => {
    if (id === 'b') throw new Error('Unknown file');
    return passed;
  };
  const plans = plansNamed('a', 'b', 'c');
  await expect(runBatch(plans, broken, { mode: 'sequential' })).rejects.toThrow('Unknown file');
  const { planResults } = await runBatch(plans, broken, { mode: 'parallel' });
  expect(planResults.map(({ status }) => status)).toEqual(['passed', 'error', 'passed']);
});

test('a video shows at each moment what the browser showed then', () => {
  const sample = (framesPerSecond: number, times: (number | undefined)[]) => {
    const written: (number | undefined)[] = [];
    const options = { framesPerSecond, writeFrame: (frame?: number) => void written.push(frame) };
    const sampler = createTimestampedFrameSampler(options);
    for (const time of times) sampler.addFrame(time, time);
    sampler.flush();
    sampler.addFrame(1, 9000);
    sampler.flush();
    return written;
  };
  expect(sample(10, [0, 250, 260])).toEqual([0, 0, 0, 260]);
  expect(sample(10, [400, -1, 600])).toEqual([400, 400, -1]);
  expect(sample(0, [0, 1000, 1400])).toEqual([0, 0]);
  expect(sample(10, [])).toEqual([]);
});

test.each<[AssertionSeed, string]>([
  [{ seed: 'count', target: '3 sticky notes' }, 'confirmed_count'],
  [{ seed: 'count', target: '4 sticky notes' }, 'after_count_mismatch'],
  [{ seed: 'count', target: '2 of 5 items' }, 'no_count_target'],
  [{ seed: 'delta', ref: 'sticky notes', delta: 1 }, 'confirmed_delta'],
  [{ seed: 'delta', ref: 'sticky notes', delta: 2 }, 'delta_mismatch'],
  [{ seed: 'absence', target: 'Draft banner' }, 'confirmed_absent'],
  [{ seed: 'absence', target: 'Notes' }, 'target_still_present'],
  [{ seed: 'modification', target: '3 sticky notes' }, 'confirmed_modification'],
  [{ seed: 'modification', target: 'Saved' }, 'confirmed_value_change'],
  [{ seed: 'typed', observed: '3', expected: '3' }, 'abstain'],
])('%j: %s', (seed, reason) => {
  const frame = { objects: [], labels: ['Notes'] };
  const before = { ...frame, text: ['Draft banner'], counts: { 'sticky notes': 2 } };
  const after = { ...frame, text: ['Saved'], counts: { 'sticky notes': 3 } };
  expect(projectToSeedReason(seed, evaluate(candidateToLogicalForm(seed), { before, after }))).toBe(reason);
});
