/*
 * Times the wait between a sent message and the first sign of an answer, and logs both ends as
 * telemetry. `begin` opens a measurement. The news given to `hear` closes it, either on an error
 * or on the first added message that is not the user's own. One measurement is held at a time, so
 * `begin` has to run before the news that it is to be timed against.
 */
import { getDesktopApi } from '../../bridge/desktopApi.ts';
import { getTelemetrySink } from '../../bridge/telemetry.ts';
import type { AgentNews } from '../turns/chatAgent.ts';

/** Reports how long the user waited for the first thing to happen after a message. */
export class TurnLatency {
  #pending: { sessionId: string; startedAt: number; textLength: number } | undefined;

  /** Only the length of the text leaves: people write passwords into chats. */
  begin(sessionId: string, text: string): void {
    this.#pending = { sessionId, startedAt: Date.now(), textLength: text.length };
    report(sessionId, 'info', 'turn_send_started', this.#pending);
  }

  hear(news: AgentNews): void {
    if (news.type === 'session:error') this.#finish('error', { error: news.event.error });
    else if (news.type === 'message:added' && news.event.message.role !== 'user') {
      const { role, actionName } = news.event.message;
      this.#finish('visible_result', { role, actionName });
    }
  }

  #finish(completionKind: 'visible_result' | 'error', details: Record<string, unknown>): void {
    // The first result clears the measurement, so later messages of the same turn stop here and
    // report nothing.
    if (!this.#pending) return;
    const finishedAt = Date.now();
    const latencyMs = finishedAt - this.#pending.startedAt;
    const level = completionKind === 'error' ? 'warn' : 'info';
    // The start data is repeated, so this record can be read without the one from `begin`.
    const data = { ...this.#pending, finishedAt, latencyMs, completionKind, ...details };
    report(this.#pending.sessionId, level, 'user_visible_turn_latency', data);
    this.#pending = undefined;
  }
}

function report(sessionId: string, level: 'info' | 'warn', msg: string, data: object): void {
  const isDesktop = getDesktopApi() !== undefined;
  getTelemetrySink().emit({
    kind: 'log',
    ts: Date.now(),
    sessionId,
    level,
    source: 'TurnLatencyUI',
    msg,
    data: { ...data, platform: isDesktop ? 'desktop' : 'web', runtime: isDesktop ? 'local' : 'remote' },
  });
}
