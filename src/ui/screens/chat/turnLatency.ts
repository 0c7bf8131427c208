import { getDesktopApi, getTelemetrySink } from '@zorvanta/platform';

/** Reports how long the user waited for the first thing to happen after a message. */
export class TurnLatency {
  #pending: { sessionId: string; startedAt: number; textLength: number } | undefined;

  /** Only the length of the text leaves: people write passwords into chats. */
  begin(sessionId: string, text: string): void {
    this.#pending = { sessionId, startedAt: Date.now(), textLength: text.length };
    report(sessionId, 'info', 'turn_send_started', this.#pending);
  }

  finish(completionKind: 'visible_result' | 'error', details: Record<string, unknown>): void {
    if (!this.#pending) return;
    const finishedAt = Date.now();
    const latencyMs = finishedAt - this.#pending.startedAt;
    const level = completionKind === 'error' ? 'warn' : 'info';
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
