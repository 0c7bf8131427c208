import type { JudgeContext, LoopBreakerDifferential, LoopBreakerOutcome } from '../contracts/guards.ts';
import type { MeteringContext } from '../contracts/metering.ts';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { unlessAborted } from '../ground/abort.ts';
import type { LoopGuards } from './loopGuards.ts';

/** What a judge's consult needs of the runtime. */
export interface JudgeHost {
  readonly sessionId: string;
  readonly baseDeps: Pick<BaseDeps, 'sink' | 'supervisorService'>;
  readonly loopGuards: LoopGuards;
  readonly runAbortSignal: AbortSignal | undefined;
  getSupervisorTaskDescription(fallback: string): string;
  sessionAuxMeter(): MeteringContext;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/**
 * Asks the judge whether the agent may go on after a guard wants to end its run. Null when somebody stops the run
 * meanwhile: it then ends by itself, at once, and without a second reason in the chat.
 */
export async function consultJudge(
  host: JudgeHost,
  { taskDescription = '', lastScreenshot }: JudgeContext,
  hints: string,
  differential?: LoopBreakerDifferential,
): Promise<LoopBreakerOutcome | null> {
  const judge = host.baseDeps.supervisorService;
  if (!judge) throw new Error('No supervisor judge wired');
  const signal = host.runAbortSignal;
  try {
    return await unlessAborted(signal, () =>
      judge.evaluateLoopBreaker(
        [...host.loopGuards.supervisorActionLog],
        host.getSupervisorTaskDescription(taskDescription),
        lastScreenshot,
        hints,
        undefined,
        differential,
        host.sessionAuxMeter(),
      ),
    );
  } catch (error) {
    if (signal?.aborted) return null;
    throw error;
  }
}
