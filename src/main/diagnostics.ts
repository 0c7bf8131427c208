import type { LogLevel } from '@zorvanta/engine-core';
import type { LocalCollectorSink } from '@zorvanta/engine-core/sinks';
import { PACKAGED } from '../shell/app.ts';

export interface MainDiagEvent {
  kind: 'log';
  sessionId: string;
  level: LogLevel;
  message: string;
  [detail: string]: unknown;
}

let collector: Promise<LocalCollectorSink> | undefined;

/** Tells a developer's collector on this machine what the host does, if one listens. Installed builds say nothing. */
export function emitMainDiag(event: MainDiagEvent): void {
  if (PACKAGED) return;
  const timed = { ts: Date.now(), ...event };
  collector ??= import('@zorvanta/engine-core/sinks').then(engine => new engine.LocalCollectorSink());
  collector.then(sink => sink.emit(timed)).catch(() => {});
}
