import type { z } from 'zod';
import type { MeteringContext } from '../contracts/metering.ts';
import { generate, type LanguageModel } from './modelClient.ts';
import { emitAuxiliaryLlmUsage } from './usage.ts';

export interface FixedFormQuestion {
  model: LanguageModel;
  prompt: string;
  /** The form of the answer. */
  schema: z.ZodObject;
  maxOutputTokens: number;
  timeoutMs: number;
  abortSignal?: AbortSignal;
  meter?: MeteringContext;
}

const ANSWER_TOOL = 'return_answer';

/**
 * Asks one small question whose answer has a fixed form. Gives the answer as the model wrote it, which need not fit
 * the form, and nothing when it wrote none. Throws when the call fails or takes too long; there is no second try.
 */
export async function askForAnswer({
  model,
  prompt,
  schema,
  maxOutputTokens,
  timeoutMs,
  abortSignal,
  meter,
}: FixedFormQuestion): Promise<Record<string, unknown> | undefined> {
  const timeout = AbortSignal.timeout(timeoutMs);
  const startedAt = Date.now();
  const answer = await generate({
    model,
    messages: [{ role: 'user', content: prompt }],
    tools: { [ANSWER_TOOL]: { description: 'Return the answer', inputSchema: schema } },
    toolChoice: { type: 'tool', toolName: ANSWER_TOOL },
    temperature: 0,
    maxOutputTokens,
    maxRetries: 0,
    abortSignal: abortSignal ? AbortSignal.any([timeout, abortSignal]) : timeout,
    // Thinking would use up the whole allowance and leave no answer.
    providerOptions: { google: { thinkingConfig: { thinkingBudget: 0 } } },
  });
  emitAuxiliaryLlmUsage(meter, model, answer, { durationMs: Date.now() - startedAt });
  return answer.toolCalls[0]?.input;
}

/** Keeps a text from closing its own tag and passing for a part of the question. */
export const escapeMarkup = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
