import type { LoopBreakerDifferential, LoopBreakerOutcome, SupervisorVerdict } from '../contracts/guards.ts';
import type { SupervisorActionEntry } from '../contracts/loop.ts';
import type { MeteringContext } from '../contracts/metering.ts';
import type { ISupervisorService } from '../contracts/services.ts';
import { asideWithin, keepsTime } from '../llm/asides.ts';
import { generateText, type LanguageModel } from '../llm/modelClient.ts';
import { emitAuxiliaryLlmUsage } from '../llm/usage.ts';
import { convertUserMessage } from '../trace/messageAdapter.ts';
import { parseLoopBreakerDecision, parseSupervisorVerdict } from './supervisorAnswer.ts';
import {
  buildDifferentialCheckText,
  buildSupervisorPrompt,
  PROGRESS_TELEMETRY_INSTRUCTION,
} from './supervisorPrompt.ts';

export { resolveLlmProvider, resolveModelLabel } from '../llm/usage.ts';

/** The loop stands still while its judge thinks. */
export const LOOP_BREAKER_TIMEOUT_MS = 15_000;

export class LoopBreakerTimeoutError extends Error {
  override readonly name = 'LoopBreakerTimeoutError';
  constructor() {
    super('loop-breaker judge timed out');
  }
}

/** A small model call that judges an agent's recent actions. */
export class SupervisorService implements ISupervisorService {
  readonly #model: () => LanguageModel;

  /** A function is asked on every use: the user may choose another model between two turns. */
  constructor(model: LanguageModel | (() => LanguageModel)) {
    this.#model = typeof model === 'function' ? model : () => model;
  }

  /** Nobody waits for this one, and a judge who fails must not end a run: it counts as "continue". */
  async evaluate(
    actionLog: readonly SupervisorActionEntry[],
    taskDescription: string,
    screenshot?: string,
    hints?: string,
    meter?: MeteringContext,
  ): Promise<SupervisorVerdict> {
    try {
      const prompt = buildSupervisorPrompt(actionLog, taskDescription, hints);
      const rawText = await this.runModel(prompt, screenshot, undefined, meter);
      return { ...parseSupervisorVerdict(rawText), rawText };
    } catch (error) {
      console.error('[Supervisor] Evaluation failed, defaulting to CONTINUE:', error);
      return { action: 'continue' };
    }
  }

  /** Asked before a hard stop: only a clear "continue" in time lifts it. */
  async evaluateLoopBreaker(
    actionLog: readonly SupervisorActionEntry[],
    taskDescription: string,
    screenshot?: string,
    hints?: string,
    timeoutMs: number = LOOP_BREAKER_TIMEOUT_MS,
    differential?: LoopBreakerDifferential,
    meter?: MeteringContext,
  ): Promise<LoopBreakerOutcome> {
    try {
      const prompt = [
        buildSupervisorPrompt(actionLog, taskDescription, hints),
        ...(differential ? [buildDifferentialCheckText(differential)] : []),
        PROGRESS_TELEMETRY_INSTRUCTION,
      ].join('\n\n');
      const answer = this.runModel(prompt, screenshot, differential?.priorScreenshot, meter);
      return parseLoopBreakerDecision(await (keepsTime(this.#model()) ? answer : inTime(answer, timeoutMs)));
    } catch (error) {
      const reason = error instanceof LoopBreakerTimeoutError ? 'timeout' : 'error';
      return { decision: 'keep_block', reason, progress: null };
    }
  }

  /** Screenshots are base64; the earlier one goes first. */
  async runModel(
    prompt: string,
    screenshot?: string,
    priorScreenshot?: string,
    meter?: MeteringContext,
  ): Promise<string> {
    const pictures = [priorScreenshot, screenshot].flatMap(data =>
      data ? { inlineData: { mimeType: 'image/png', data } } : [],
    );
    const model = this.#model();
    const startedAt = Date.now();
    const answer = await generateText({
      model,
      // Finds out the true type of each picture: phones may deliver others.
      prompt: convertUserMessage([{ text: prompt }, ...pictures]).content,
      temperature: 0,
      // A line, and room for models that cannot help thinking first.
      maxOutputTokens: 2000,
      maxRetries: 2,
      providerOptions: asideWithin(LOOP_BREAKER_TIMEOUT_MS),
    });
    emitAuxiliaryLlmUsage(meter, model, answer, { durationMs: Date.now() - startedAt });
    return answer.text;
  }
}

/** A late answer is not cancelled, so that its tokens are still counted. */
async function inTime<T>(answer: Promise<T>, timeoutMs: number): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new LoopBreakerTimeoutError()), timeoutMs);
  });
  try {
    return await Promise.race([answer, tooLate]);
  } finally {
    clearTimeout(timer);
  }
}
