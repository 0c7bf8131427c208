import type { DiagnosticSink, KeySource } from './sink.ts';

/** Whom a model call is counted for. */
export interface MeteringContext {
  sink: DiagnosticSink;
  sessionId: string;
  /** Absent outside a turn or run. */
  runId?: string;
  /** "managed" when absent. */
  keySource?: KeySource;
  /** Taken from the model when absent. */
  llmProvider?: string;
}
