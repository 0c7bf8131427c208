/*
 * Turns the news of a chat into tracked events about ended turns and about messages sent after a
 * result. `hear` times a turn from `running` to the next other status and keeps the latest
 * outcome, which `messageSent` reads. A model message already counts as a result, so a message
 * sent while the turn still runs can follow one.
 */
import { trackEvent } from '../../bridge/telemetry.ts';
import type { AgentNews } from '../turns/chatAgent.ts';

type Outcome = 'passed' | 'failed' | 'abandoned';

const WEEK_SECONDS = 7 * 24 * 3600;

/**
 * Reports how the turns of one chat end, and the messages that follow a result: whether people go on tells if it was worth
 * anything to them.
 */
export class TurnOutcomes {
  #lastResult: { outcome: Outcome; at: number } | undefined;
  #messagesSinceFirstResult = 0;
  #startedAt: number | undefined;
  #hasFailed = false;

  hear(news: AgentNews): void {
    // An error only sets a flag here. The next model message or the end of the turn makes a
    // `failed` result of it.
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

  /** `describe` is only asked when the message follows a result. */
  messageSent(sessionId: string, describe: () => Record<string, unknown>): void {
    if (!this.#lastResult) return;
    const { outcome, at } = this.#lastResult;
    // The age is held between 0 and a week below, so a clock that was set back gives 0 and ten
    // days give 604800.
    const seconds = Math.floor((Date.now() - at) / 1000);
    const index = ++this.#messagesSinceFirstResult;
    trackEvent('chat_post_result_message_sent', sessionId, {
      chat_id: sessionId,
      previous_result_outcome: outcome,
      previous_result_age_sec: Math.min(Math.max(0, seconds), WEEK_SECONDS),
      message_index_after_result: index,
      is_first_user_activation: index === 1,
      entry_path: 'chat',
      ...describe(),
    });
  }

  #turnEnded(sessionId: string, isStopped: boolean): void {
    // Null when the turn ended without a `running` heard before it.
    const seconds = this.#startedAt === undefined ? null : Math.round((Date.now() - this.#startedAt) / 1000);
    this.#startedAt = undefined;
    // Passing undefined lets the default in `#record` choose by the failure flag, so this has to
    // come before the flag is reset. A stop by the user outranks an earlier error.
    const outcome = this.#record(isStopped ? 'abandoned' : undefined);
    if (isStopped) {
      const properties = { reason: 'user_cancelled', duration_sec_at_abandon: seconds };
      trackEvent('coordinator_abandoned', sessionId, properties);
    } else trackEvent('coordinator_completed', sessionId, { outcome, duration_sec: seconds });
    this.#hasFailed = false;
  }

  #record(outcome: Outcome = this.#hasFailed ? 'failed' : 'passed'): Outcome {
    this.#lastResult = { outcome, at: Date.now() };
    return outcome;
  }
}
