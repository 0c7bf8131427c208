/*
 * Turns the news of an agent into a record of its latest result, and sends analytics events when a
 * turn ends and when the user writes after a result. Two pure functions compute the next tracker
 * from the current one, and TurnOutcomes keeps that tracker with the start time and the failure
 * flag of the turn under way. News has to arrive in order, because the duration and the outcome of
 * a turn rest on what was heard since it began to run.
 */
import { trackEvent } from '@zorvanta/platform';
import type { AgentNews } from './assistantSessionState.ts';

export type ResultOutcome = 'passed' | 'failed' | 'abandoned' | 'unknown';

/** Whether people go on after a result, which tells if it was worth anything to them. */
export interface ActivationTracker {
  hasPriorResult: boolean;
  previousResultOutcome: ResultOutcome;
  /** When the last result came, in milliseconds since the epoch. */
  previousResultAgeMs: number | null;
  /**
   * Runs on through later results: three messages after a first result and one after a second give
   * 4.
   */
  messageIndexAfterResult: number;
}

export interface ActivationContext {
  previous_result_outcome: ResultOutcome;
  previous_result_age_sec: number;
  message_index_after_result: number;
  is_first_user_activation: boolean;
}

const WEEK_SECONDS = 7 * 24 * 3600;

export const newActivationTracker = (): ActivationTracker => ({
  hasPriorResult: false,
  previousResultOutcome: 'unknown',
  previousResultAgeMs: null,
  messageIndexAfterResult: 0,
});

interface Recorded {
  current: ActivationTracker;
  now: number;
}

export function recordResultOutcome({
  current,
  outcome,
  now,
}: Recorded & { outcome: ResultOutcome }): ActivationTracker {
  return {
    hasPriorResult: true,
    previousResultOutcome: outcome,
    previousResultAgeMs: now,
    messageIndexAfterResult: current.hasPriorResult ? current.messageIndexAfterResult : 0,
  };
}

/** Counts a message of the user, when there was a result that it can follow. */
export function nextActivationContext({ current, now }: Recorded): {
  tracker: ActivationTracker;
  context: ActivationContext | null;
} {
  const { hasPriorResult, previousResultAgeMs: resultAt, messageIndexAfterResult: count } = current;
  if (!hasPriorResult || resultAt === null) return { tracker: current, context: null };
  // With a result at 10000 ms and a message at 100500 ms the age is 90.5 seconds, floored to 90. A
  // clock that was set back gives 0, and the cap is a week, 604800 seconds. Only a count of 0
  // makes the first activation, so later results don't bring it back.
  return {
    tracker: { ...current, messageIndexAfterResult: count + 1 },
    context: {
      previous_result_outcome: current.previousResultOutcome,
      previous_result_age_sec: Math.min(Math.max(0, Math.floor((now - resultAt) / 1000)), WEEK_SECONDS),
      message_index_after_result: count + 1,
      is_first_user_activation: count === 0,
    },
  };
}

/** Reports how the turns of one chat end, and the messages that follow a result. */
export class TurnOutcomes {
  #tracker = newActivationTracker();
  #startedAt: number | undefined;
  #hasFailed = false;

  /**
   * A model message already counts as a result while the turn runs; the end of the turn records
   * again and so replaces it. Every status other than running counts as an end.
   */
  hear(news: AgentNews): void {
    if (news.type === 'session:error') this.#hasFailed = true;
    else if (news.type === 'message:added' && news.event.message.role === 'model') this.#record();
    else if (news.type === 'session:status-changed') {
      const { event } = news;
      if (event.status === 'running') {
        this.#startedAt = Date.now();
        this.#hasFailed = false;
      } else this.#turnEnded(event.sessionId, event.terminationReason === 'user_stopped');
    }
  }

  #turnEnded(sessionId: string, isStopped: boolean): void {
    // Null when no start was heard. The start is cleared at each end, so a second end in a row has
    // no duration.
    const seconds = this.#startedAt === undefined ? null : Math.round((Date.now() - this.#startedAt) / 1000);
    this.#startedAt = undefined;
    if (isStopped) {
      this.#record('abandoned');
      const properties = { reason: 'user_cancelled', duration_sec_at_abandon: seconds };
      trackEvent('coordinator_abandoned', sessionId, properties);
    } else {
      // Has to come before the outcome is read and before the flag is cleared, because the outcome
      // is derived from that flag.
      this.#record();
      const outcome = this.#tracker.previousResultOutcome;
      trackEvent('coordinator_completed', sessionId, { outcome, duration_sec: seconds });
    }
    this.#hasFailed = false;
  }

  #record(outcome: ResultOutcome = this.#hasFailed ? 'failed' : 'passed'): void {
    this.#tracker = recordResultOutcome({ current: this.#tracker, outcome, now: Date.now() });
  }

  /** `describe` is only asked when the message follows a result. */
  messageSent(sessionId: string, describe: () => Record<string, unknown>): void {
    const { tracker, context } = nextActivationContext({ current: this.#tracker, now: Date.now() });
    this.#tracker = tracker;
    if (!context) return;
    trackEvent('chat_post_result_message_sent', sessionId, {
      chat_id: sessionId,
      ...context,
      entry_path: 'chat',
      ...describe(),
    });
  }
}
