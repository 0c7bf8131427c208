import type { BaseDeps } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';

export interface RuntimeLogHost {
  readonly sessionId: string;
  readonly baseDeps: Pick<BaseDeps, 'sink'>;
}

/** What functions need to write a runtime's log under its name. */
export interface RuntimeLog {
  readonly runtimeName: string;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

const CONSOLE_METHODS = { info: 'log', warn: 'warn', error: 'error' } as const;

/** `source` names the component that speaks. */
export function writeLog(
  { sessionId, baseDeps }: RuntimeLogHost,
  level: LogLevel,
  source: string,
  msg: string,
  data?: unknown,
): void {
  console[CONSOLE_METHODS[level]](`[${source}] ${msg}`, data ?? '');
  baseDeps.sink.emit({ kind: 'log', ts: Date.now(), sessionId, level, source, msg, data });
}
