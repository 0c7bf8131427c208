/*
 * Puts a store of answers in front of a language model. Each prompt is reduced to its words and
 * hashed; the hash names the file in which the answer is looked up and, after a miss, written.
 * Streamed answers go past the store.
 */
import { join } from 'node:path';
import type { LanguageModel, ModelCallAnswer, ModelCallOptions } from '@zorvanta/engine-core';
import { hashPrompt, readAnswer, stripBinaryFromMessages, writeAnswer } from './answerFiles.ts';

type OnCacheEvent = (hit: boolean, hash: string, messageCount: number) => void;

export function wrapWithCache(
  model: LanguageModel,
  cacheDir: string,
  enabled = true,
  onCacheEvent?: OnCacheEvent,
): LanguageModel {
  return enabled ? new CachedLanguageModel(model, cacheDir, onCacheEvent) : model;
}

/** Repeats an earlier answer when a prompt comes again. Only what the prompt says counts, no picture and no setting. */
export class CachedLanguageModel implements LanguageModel {
  readonly specificationVersion = 'v3';
  readonly provider: string;
  readonly modelId: string;
  readonly supportedUrls: LanguageModel['supportedUrls'];
  readonly cacheDir: string;
  readonly #inner: LanguageModel;
  readonly #onCacheEvent?: OnCacheEvent;

  constructor(inner: LanguageModel, cacheBaseDir: string, onCacheEvent?: OnCacheEvent) {
    this.provider = inner.provider;
    this.modelId = inner.modelId;
    this.supportedUrls = inner.supportedUrls;
    this.cacheDir = join(cacheBaseDir, 'llm-cache');
    this.#inner = inner;
    this.#onCacheEvent = onCacheEvent;
  }

  async doGenerate(options: ModelCallOptions): Promise<ModelCallAnswer> {
    const messages = options.prompt ?? [];
    const messageCount = messages.length;
    // The model's id is hashed with the messages, so another model is asked anew. Pictures are
    // dropped before the text is made.
    const prompt = { modelId: this.modelId, messageCount, messages: stripBinaryFromMessages(messages) };
    const hash = hashPrompt(prompt, normalizeForHashing);
    const label = `${hash.slice(0, 8)} (msgs=${messageCount})`;

    // A missing, unreadable or damaged file gives undefined here, and the model is asked as if
    // nothing had been kept.
    const kept = await readAnswer<ModelCallAnswer>(this.cacheDir, hash);
    if (kept) {
      console.log(`[LLM Cache] HIT ${label}`);
      this.#onCacheEvent?.(true, hash, messageCount);
      return kept;
    }
    // Outside the `try`: when the model fails, the caller gets the error and nothing is written.
    const answer = await this.#inner.doGenerate(options);
    try {
      await writeAnswer(this.cacheDir, hash, answer);
      console.log(`[LLM Cache] MISS ${label}`);
      this.#onCacheEvent?.(false, hash, messageCount);
    } catch (error) {
      // The answer is already there, so a failed write costs no more than the kept copy.
      console.warn('[LLM Cache] Failed to write cache:', error);
    }
    return answer;
  }

  doStream(options: ModelCallOptions): ReturnType<LanguageModel['doStream']> {
    return this.#inner.doStream(options);
  }
}

/** Run numbers, times and the numbers of page elements are new in every run of the same test. */
function normalizeForHashing(text: string): string {
  // The names with numbers in them must go before the bare numbers. Were the digits of
  // `test_1767323045678_ab` taken out first, `test__ab` would no longer match, and its changing
  // end would stay in the hash.
  return text
    .replace(/(?:test|asess)_\d+_[a-z\d]+/gi, '')
    .replace(/run_[a-z\d-]+/gi, '')
    .replace(/\d{10,13}/g, '')
    .replace(/"duration_ms":\d+/g, '"duration_ms":0')
    .replace(/ref=e\d+/g, 'ref=eX')
    .replace(/"ref":"e\d+"/g, '"ref":"eX"');
}
