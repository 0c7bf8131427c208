/*
 * Drives `RunState` with a small host that writes down what it is told. The tests check how stops,
 * guards and errors combine into the reported end, when `stop` returns, and that failing hooks of
 * the host do not keep the idle status from being sent.
 */
import { expect, test } from 'vitest';
import type { EndMechanism } from '../contracts/guards.ts';
import type { AgentSessionEvents, StopReason } from '../contracts/runtime.ts';
import { TypedEmitter } from '../ground/emitter.ts';
import { RunState, type RunStateHost } from './runState.ts';

/**
 * `onEndRun` and `finalizeChatTurn` are plain fields, so that a test can put a failing one in
 * their place.
 */
class Host extends TypedEmitter<AgentSessionEvents> implements RunStateHost {
  readonly sessionId = 's1';
  readonly happened: string[] = [];
  onEndRun = (): void => {};
  finalizeChatTurn = async (): Promise<void> => {};
  readonly recording = {
    signalActiveScreencastStopped: (turnId: string) =>
      void this.happened.push(`recording of ${turnId} ended`),
  };
  log = (_level: string, _source: string, msg: string) => void this.happened.push(msg);
}

function newRun() {
  const host = new Host();
  const state = new RunState(host);
  const statuses: AgentSessionEvents['session:status-changed'][] = [];
  host.on('session:status-changed', event => statuses.push(event));
  return { host, state, statuses };
}

// The columns are the stop reasons in order, the guard, whether the run errored, and the two
// expected results. The first given reason wins: `user_stopped` followed by `error` stays
// `user_stopped`. A guard shows only in the end kind, and only when the turn counts as completed.
test.each<[(StopReason | undefined)[], EndMechanism | undefined, boolean, string, string]>([
  [[], undefined, false, 'completed', 'completed'],
  [[undefined], undefined, false, 'completed', 'completed'],
  [[], 'loop_block', false, 'completed', 'loop_block'],
  [['user_stopped'], 'loop_block', false, 'user_stopped', 'user_stopped'],
  [['user_followup'], undefined, false, 'user_stopped', 'user_stopped'],
  [['user_stopped', 'error'], undefined, false, 'user_stopped', 'user_stopped'],
  [['error'], undefined, false, 'error', 'error'],
  [[], 'loop_block', true, 'error', 'error'],
])('stopped by %j, ended by %s, errored: %s', (stops, mechanism, errored, terminationReason, endKind) => {
  const { state, statuses } = newRun();
  state.beginRun();
  for (const reason of stops) state.beginStop(reason);
  if (mechanism) state.recordEndMechanism(mechanism);
  if (errored) state.markRunErrored();
  state.endRun();
  expect(statuses.at(-1)).toEqual({ sessionId: 's1', status: 'idle', terminationReason, endKind });
  expect(state.getLastEndKind()).toBe(endKind);

  // Nothing of it reaches the next turn.
  state.beginRun();
  state.endRun();
  expect(state.getLastEndKind()).toBe('completed');
});

test('a stop ends every wait of the turn at once, and returns after its clean-up', async () => {
  const { host, state } = newRun();
  state.beginRun();
  const signal = state.runAbortSignal;
  const stopped = state.stop('user_stopped').then(() => host.happened.push('stop returned'));
  // Checked without an await in between: the flag and the signal must change within the call
  // itself.
  expect([state._isRunning, signal?.aborted]).toEqual([false, true]);

  // Gives `stop` a chance to return too early. If it did not wait for `endRun`, its entry could
  // come before the clean-up in the list.
  await Promise.resolve();
  host.happened.push('clean-up');
  state.endRun();
  await stopped;
  expect(host.happened).toEqual(['recording of s1 ended', 'clean-up', 'stop returned']);
  await state.stop();
});

test('the screens hear of the end even when the clean-up of a subclass fails', async () => {
  const { host, state, statuses } = newRun();
  host.onEndRun = () => {
    throw new Error('browser is gone');
  };
  host.finalizeChatTurn = () => Promise.reject(new Error('offline'));
  state.beginRun();
  state.endRun();
  // Also checked without a wait, because the idle status must not depend on the finalizing that
  // still runs.
  expect(statuses.map(({ status }) => status)).toEqual(['running', 'idle']);
  // The finalizing is called first but fails in a microtask, whereas `onEndRun` throws at once.
  // Its log entry therefore comes second, and only after this wait.
  await Promise.resolve();
  expect(host.happened).toEqual(['onEndRun failed', 'finalizeChatTurn failed']);
});
