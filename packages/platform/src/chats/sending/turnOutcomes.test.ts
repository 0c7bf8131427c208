/*
 * Plays a script of sent messages and agent news through one `TurnOutcomes` and compares all that
 * it tracked, in order. The fake clock makes durations and ages exact, and a replaced `emit`
 * collects the events.
 */
import { NoOpSink, type SinkEvent } from '@zorvanta/engine-core';
import { afterEach, expect, test, vi } from 'vitest';
import { setTelemetrySink } from '../../bridge/telemetry.ts';
import type { AgentNews } from '../turns/chatAgent.ts';
import { TurnOutcomes } from './turnOutcomes.ts';

afterEach(() => vi.useRealTimers());

const status = (event: object) =>
  ({ type: 'session:status-changed', event: { sessionId: 's1', ...event } }) as AgentNews;
const running = status({ status: 'running' });
const idle = status({ status: 'idle', terminationReason: 'completed' });
const stopped = status({ status: 'idle', terminationReason: 'user_stopped' });
const answer = { type: 'message:added', event: { message: { role: 'model' } } } as AgentNews;
const failure = { type: 'session:error', event: { sessionId: 's1', error: 'No key' } } as AgentNews;

test('turns are reported with their outcome, and messages with the result that they follow', () => {
  vi.useFakeTimers();
  const events: SinkEvent[] = [];
  setTelemetrySink(Object.assign(new NoOpSink(), { emit: (event: SinkEvent) => events.push(event) }));
  const outcomes = new TurnOutcomes();
  const send = () => outcomes.messageSent('s1', () => ({ target_type: 'web' }));
  const play = (...news: AgentNews[]) => {
    for (const piece of news) {
      outcomes.hear(piece);
      // Two seconds pass after each piece: running, answer, idle gives a turn of 4 seconds, and a
      // message sent right after finds a result that is 2 seconds old.
      vi.advanceTimersByTime(2000);
    }
  };

  // No result exists yet, so this message leaves no event.
  send();
  play(running, answer, idle);
  send();
  play(running, failure, idle);
  // The stopped turn replaces the failed one as the last result. The message after it has index 2,
  // because the count goes on from the first result and does not restart with each new one.
  play(running, stopped);
  send();
  expect(events.map(event => event.kind === 'user_action' && [event.action, event.metadata])).toEqual([
    ['coordinator_completed', { outcome: 'passed', duration_sec: 4 }],
    [
      'chat_post_result_message_sent',
      {
        chat_id: 's1',
        previous_result_outcome: 'passed',
        previous_result_age_sec: 2,
        message_index_after_result: 1,
        is_first_user_activation: true,
        entry_path: 'chat',
        target_type: 'web',
      },
    ],
    ['coordinator_completed', { outcome: 'failed', duration_sec: 4 }],
    ['coordinator_abandoned', { reason: 'user_cancelled', duration_sec_at_abandon: 2 }],
    [
      'chat_post_result_message_sent',
      expect.objectContaining({
        previous_result_outcome: 'abandoned',
        message_index_after_result: 2,
        is_first_user_activation: false,
      }),
    ],
  ]);
});
