import { type DiagnosticSink, type LogLevel, NoOpSink } from '@zorvanta/engine-core';
import { timedId } from '@zorvanta/shared-types';

let sink: DiagnosticSink = new NoOpSink();

/** Where the page and its agents report what they do. Until one is set, reports go nowhere. */
export function setTelemetrySink(next: DiagnosticSink): void {
  sink = next;
}

export function getTelemetrySink(): DiagnosticSink {
  return sink;
}

/** For a part of the page that tells what it does. The session is the chat in which it happens, if any. */
export const logOf =
  (source: string, sessionId = '') =>
  (level: LogLevel, msg: string, data: object = {}): void =>
    sink.emit({ kind: 'log', ts: Date.now(), sessionId, level, source, msg, data });

/** For events and the screenshots that go with them; the prefix tells which. */
export const newAnalyticsId = (prefix: string): string => timedId(prefix, 7);

interface ProductTracker {
  trackEvent(activity: { name: string; sessionId: string; properties: Record<string, unknown> }): void;
}

let tracker: ProductTracker | undefined;

export function setProductTracker(next: ProductTracker): void {
  tracker = next;
}

/** What people do with the product. Never their words: only lengths, kinds and counts. */
export function trackEvent(action: string, sessionId: string, metadata: Record<string, unknown>): void {
  tracker?.trackEvent({ name: action, sessionId, properties: metadata });
  sink.emit({ kind: 'user_action', ts: Date.now(), sessionId, action, metadata });
}

const MAX_LIFECYCLE_ENTRIES = 100;

export interface RunLifecycleEntry {
  ts: number;
  source: string;
  event: string;
  sessionId?: string;
  testPlanId?: string;
  data?: Record<string, unknown>;
}

declare global {
  interface Window {
    /** For the developer console. */
    __zorvantaRunLifecycle?: RunLifecycleEntry[];
  }
}

/** Notes what happened to a run or a session: here for the developer console, and in the telemetry. */
export function logRunLifecycle(
  source: string,
  event: string,
  details: Pick<RunLifecycleEntry, 'sessionId' | 'testPlanId' | 'data'> = {},
): void {
  const entry = { ts: Date.now(), source, event, ...details };
  const log = [...(window.__zorvantaRunLifecycle ?? []), entry];
  window.__zorvantaRunLifecycle = log.slice(-MAX_LIFECYCLE_ENTRIES);
  const { sessionId, testPlanId, data } = details;
  logOf(`run_lifecycle:${source}`, sessionId)('info', event, { testPlanId, ...data });
}
