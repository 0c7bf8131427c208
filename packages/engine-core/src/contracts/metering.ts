import type { DiagnosticSink } from './sink.ts';

/** Whose key pays for a model call: the user's own ("byok") or one that comes with the product. */
export type KeySource = 'managed' | 'byok';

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
