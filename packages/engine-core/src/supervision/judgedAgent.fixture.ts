// The runtime as its judges see it, with judges that answer what a test wants.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { JudgeContext, LoopBreakerOutcome, SupervisorVerdict } from '../contracts/guards.ts';
import type { ISupervisorService } from '../contracts/services.ts';
import type { SinkEvent } from '../contracts/sink.ts';
import { LoopGuards } from './loopGuards.ts';

/**
 * Tests read a consult by position: index 5 holds the differential, which is undefined when
 * nothing was compared.
 */
export type Consult = Parameters<ISupervisorService['evaluateLoopBreaker']>;

/**
 * Builds a fresh agent with its own records, so tests share no state. The guards are real, which
 * lets tests see grants and the action log change as they do in a run.
 */
export function newJudgedAgent() {
  const messages: ChatMessage[] = [];
  const shown: ChatMessage[] = [];
  const sinkEvents: SinkEvent[] = [];
  /** What the judge was asked before a hard stop. */
  const consults: Consult[] = [];
  // Tests replace these functions after the agent is built. That works because the service below
  // looks them up anew at each call.
  const judge = {
    evaluate: async (): Promise<SupervisorVerdict> => ({ action: 'continue' }),
    beforeStop: async (): Promise<LoopBreakerOutcome> => ({ decision: 'continue', progress: null }),
  };
  const supervisorService: ISupervisorService = {
    evaluate: () => judge.evaluate(),
    evaluateLoopBreaker(...consult) {
      // Recorded before the judge answers, so a consult that fails or never ends counts too.
      consults.push(consult);
      return judge.beforeStop();
    },
  };
  const sink = {
    emit: (event: SinkEvent) => void sinkEvents.push(event),
    flush: async () => {},
    destroy() {},
  };
  const loopGuards = new LoopGuards();
  const run = new AbortController();
  // Tests change this object itself, for example by removing the service or switching the
  // escalation off, so it must be the one handed to the code under test.
  const host = {
    sessionId: 's1',
    baseDeps: { sink, supervisorService: supervisorService as ISupervisorService | undefined },
    supervisorEnabled: true,
    loopGuards,
    actionPaths: { lastCanvasDominant: false },
    runAbortSignal: run.signal,
    loopVisionEscalationActive: () => true,
    getSupervisorTaskDescription: (fallback: string) => fallback,
    sessionAuxMeter: () => ({ sink, sessionId: 's1' }),
    log() {},
    persistMessage: async (message: ChatMessage) => void messages.push(message),
    // `push` returns the new length, so this reports true each time.
    emit: (_event: 'message:added', { message }: { message: ChatMessage }) => shown.push(message) > 0,
  };

  return {
    host,
    judge,
    consults,
    messages,
    shown,
    sinkEvents,
    // An aborted signal stays aborted; a test that needs a running agent afterwards has to build a
    // new one.
    stopRun: () => run.abort(),
    /** Each call of one of the tools, as the action log keeps it. */
    act(...tools: string[]) {
      for (const action of tools) {
        loopGuards.supervisorActionLog.push({ action, intent: `Use ${action}` });
      }
    },
  };
}

/**
 * `context` is spread last, so a test can override any default. The session holds nothing but its
 * id.
 */
export const inIteration = (iteration: number, context: Partial<JudgeContext> = {}): JudgeContext => ({
  session: { id: 's1' } as ChatSession,
  iteration,
  taskDescription: 'Test the cart',
  ...context,
});
