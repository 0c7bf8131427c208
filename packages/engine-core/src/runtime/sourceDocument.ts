/*
 * Makes the function that puts a prompt and one document to the session's model and returns its
 * answer as text. Each call sends both in one request, reports the usage to the session's
 * auxiliary meter, and only then judges the answer: a blank one throws, and one that hit the
 * length limit gets a notice in front.
 */
import { bytesOf, textIn } from '@zorvanta/shared-types';
import type { MeteringContext } from '../contracts/metering.ts';
import type { SourceDocumentLlm } from '../contracts/runtime.ts';
import {
  generateText,
  type LanguageModel,
  type ModelFilePart,
  type ModelTextPart,
} from '../llm/modelClient.ts';
import { emitAuxiliaryLlmUsage } from '../llm/usage.ts';

/**
 * Read anew at each call and not when the function is made, so a later change of the model, the
 * run state or the abort signal takes effect.
 */
export interface SourceDocumentHost {
  readonly model: LanguageModel;
  readonly isRunning: boolean;
  readonly runAbortSignal: AbortSignal | undefined;
  sessionAuxMeter(): MeteringContext;
}

/** Without a limit, thinking can use up the whole answer. */
const SHORT_THINKING = { google: { thinkingConfig: { thinkingBudget: 1024 } } };

const CUT_OFF =
  '[The document is longer than one answer, and only its beginning follows. Ask again with a focus on the part that you need.]';

export function sourceDocumentLlm(host: SourceDocumentHost): SourceDocumentLlm {
  return async (prompt, file) => {
    const startedAt = Date.now();
    const { model } = host;
    const answer = await generateText({
      model,
      prompt: [{ type: 'text', text: prompt }, partOf(file)],
      temperature: 0,
      maxOutputTokens: 8192,
      maxRetries: host.isRunning ? 3 : 0,
      abortSignal: host.runAbortSignal,
      providerOptions: SHORT_THINKING,
    });
    // Metered before the answer is checked, so that a blank answer, which throws below, is counted
    // too.
    emitAuxiliaryLlmUsage(host.sessionAuxMeter(), model, answer, { durationMs: Date.now() - startedAt });
    // Half a document, or none, would make defects of all that the app shows besides.
    if (!answer.text.trim()) throw new Error('the model gave no answer');
    return answer.finishReason === 'length' ? `${CUT_OFF}\n${answer.text}` : answer.text;
  };
}

/** Some services refuse texts that come as files. */
const partOf = ({ data, mediaType }: Parameters<SourceDocumentLlm>[1]): ModelTextPart | ModelFilePart =>
  mediaType.startsWith('text/')
    ? { type: 'text', text: textIn(bytesOf(data)) ?? '' }
    : { type: 'file', data, mediaType };
