/*
 * Drives `consultLoopBreaker` with a scripted judge and checks when a stop is lifted, when it
 * stands and what is recorded. `trip` plays one stop by the detector; as the guards keep their
 * state between calls, repeated trips on one agent act out a whole step. The last test checks the
 * text that the user reads.
 */
import { expect, test } from 'vitest';
import type {
  ILoopDetector,
  KeepBlockReason,
  LoopBlockMechanism,
  LoopBreakerOutcome,
} from '../contracts/guards.ts';
import { inIteration, newJudgedAgent } from './judgedAgent.fixture.ts';
import { buildLoopBlockBubbleText, consultLoopBreaker } from './loopBreaker.ts';

function agentInLoop() {
  const agent = newJudgedAgent();
  const extensions: [LoopBlockMechanism, number][] = [];
  // Holds just the one method that the loop breaker calls on a detector.
  const detector = {
    grantExtension: (mechanism: LoopBlockMechanism, actions: number) =>
      void extensions.push([mechanism, actions]),
  } as ILoopDetector;
  return {
    ...agent,
    extensions,
    trip(mechanism: LoopBlockMechanism = 'structural', lastScreenshot = 'now') {
      const stop = { action: 'force_block', mechanism, message: 'Structural loop' } as const;
      return consultLoopBreaker(agent.host, detector, stop, inIteration(30, { lastScreenshot }));
    },
  };
}

const seeing = (done: number): LoopBreakerOutcome => ({
  decision: 'continue',
  progress: { unit: 'note', done, total: null, delta_evidence: `${done} notes` },
});
const keepBlock = (reason: KeepBlockReason): LoopBreakerOutcome => ({
  decision: 'keep_block',
  reason,
  progress: null,
});

test('a judge who sees progress extends the run, and a later stop does not quote that', async () => {
  const { host, trip, extensions, judge } = agentInLoop();
  judge.beforeStop = async () => seeing(3);
  expect(await trip()).toEqual({ extend: true });
  expect(extensions).toEqual([['structural', 10]]);
  expect(host.loopGuards._lastLoopBreakerConsult).toBeUndefined();
});

// The number says how often the judge was asked. A judge who fails was still asked once, while a
// missing or disabled one is noticed before any consult.
test.each<[string, (agent: ReturnType<typeof agentInLoop>) => void, number]>([
  ['a judge who keeps the stop', ({ judge }) => (judge.beforeStop = async () => keepBlock('timeout')), 1],
  ['a judge who fails', ({ judge }) => (judge.beforeStop = () => Promise.reject(new Error('gone'))), 1],
  ['no judge', ({ host }) => (host.baseDeps.supervisorService = undefined), 0],
  ['judges switched off', ({ host }) => (host.loopVisionEscalationActive = () => false), 0],
])('with %s the stop stands', async (_case, prepare, consulted) => {
  const agent = agentInLoop();
  prepare(agent);
  expect(await agent.trip()).toEqual({ extend: false });
  expect(agent.consults).toHaveLength(consulted);
  expect(agent.extensions).toEqual([]);
});

test('no judge is asked about the same action over and over', async () => {
  const { trip, consults } = agentInLoop();
  expect(await trip('consecutive_sameaction')).toEqual({ extend: false });
  expect(consults).toEqual([]);
});

test('from the fifth extension of a step on, the judge has to name what the last one brought', async () => {
  const { host, trip, judge, consults } = agentInLoop();
  judge.beforeStop = async () => seeing(12);
  // The count stays at 12 throughout, which shows that the first four extensions need no new
  // progress.
  for (const screenshot of ['one', 'two', 'three', 'four']) {
    expect(await trip('structural', screenshot)).toEqual({ extend: true });
  }
  // The first consult has nothing to compare with. Each later one gets the screenshot of the
  // extension before it.
  expect(consults.map(consult => consult[5]?.priorScreenshot)).toEqual([undefined, 'one', 'two', 'three']);

  // Four extensions are used and 12 notes are still 12, so "continue" is not enough.
  expect(await trip()).toEqual({ extend: false });
  judge.beforeStop = async () => seeing(15);
  // The refusal left the earlier progress in place, so 15 is measured against 12.
  expect(await trip()).toEqual({ extend: true });

  // Without the reset, 15 after 15 would be refused. The new step starts again without a
  // comparison.
  host.loopGuards.resetForStep();
  judge.beforeStop = async () => seeing(15);
  expect(await trip()).toEqual({ extend: true });
  expect(consults.at(-1)?.[5]).toBeUndefined();
});

test('a step gets twelve extensions at most', async () => {
  const { trip, judge, consults } = agentInLoop();
  let done = 0;
  // Every answer names one more note, so only the ceiling can refuse.
  judge.beforeStop = async () => seeing(++done);
  for (let grant = 1; grant <= 12; grant++) expect(await trip()).toEqual({ extend: true });
  expect(await trip()).toEqual({ extend: false });
  // The thirteenth stop is refused before the judge is asked.
  expect(consults).toHaveLength(12);
});

test('whoever stops the run does not wait for its judge', async () => {
  const { trip, judge, stopRun, extensions, sinkEvents } = agentInLoop();
  judge.beforeStop = () => new Promise(() => {});
  // Not awaited yet, because this judge never answers and `stopRun` would not be reached.
  const consult = trip();
  stopRun();
  expect(await consult).toEqual({ extend: true });
  // The run is over anyway, so no extension is counted and no verdict reported.
  expect([...extensions, ...sinkEvents]).toEqual([]);
});

test('the stop message says how far the run came and what the judge saw', () => {
  const stop = { mechanism: 'structural', actionCount: 14 } as const;
  const sentence = 'Stopped after 14 actions — nothing that the agent did brought anything new any more.';
  expect(buildLoopBlockBubbleText(stop)).toBe(sentence);
  expect(buildLoopBlockBubbleText({ ...stop, judge: { consulted: true, keepBlockReason: 'timeout' } })).toBe(
    `${sentence} A visual progress check confirmed no progress (timeout).`,
  );
  // What the judge saw takes the place of the general sentence about the check.
  expect(
    buildLoopBlockBubbleText({
      ...stop,
      actionCount: 1,
      judge: { consulted: true, deltaEvidence: 'No notes' },
    }),
  ).toBe(`${sentence.replace('14 actions', '1 action')} Last check: No notes.`);
});
