import type { TraceEntry } from '@zorvanta/shared-types';
import type { LogLevel } from '../contracts/sink.ts';
import { canvasStrategyEnabled } from '../ground/featureFlags.ts';
import { CANVAS_STRATEGY_PROMPT } from '../prompts/canvasStrategy.ts';
import type { LoopGuards } from './loopGuards.ts';

export interface CanvasStrategyHost {
  readonly loopGuards: Pick<LoopGuards, '_canvasStrategyActive'>;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/**
 * The trace as the model reads it this turn: on a canvas page it ends with how to work there. The stored trace never
 * holds the reminder, so it is there once a turn and goes with the page.
 */
export function withCanvasStrategy(
  host: CanvasStrategyHost,
  trace: TraceEntry[],
  canvasDominant: boolean,
  iteration: number,
): TraceEntry[] {
  if (!canvasStrategyEnabled()) return trace;
  if (canvasDominant !== host.loopGuards._canvasStrategyActive) {
    host.loopGuards._canvasStrategyActive = canvasDominant;
    const change = canvasDominant
      ? 'injected (page is canvas-dominant)'
      : 'retracted (page no longer canvas-dominant)';
    host.log('info', 'BaseRuntime', `canvas_strategy: ${change}`, { iteration });
  }
  if (!canvasDominant) return trace;
  const reminder = { text: CANVAS_STRATEGY_PROMPT };
  const last = trace.at(-1);
  // Providers want the results of tool calls alone in their entry.
  if (last?.role !== 'user' || last.parts.some(part => 'functionResponse' in part)) {
    return [...trace, { role: 'user', parts: [reminder] }];
  }
  return [...trace.slice(0, -1), { ...last, parts: [...last.parts, reminder] }];
}
