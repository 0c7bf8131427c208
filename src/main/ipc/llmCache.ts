import type { GeminiRequest } from '@zorvanta/shared/records';
import { hashPrompt, readAnswer, stripBinaryFromMessages, writeAnswer } from '../gemini/answerFiles.ts';
import { ownTemporaryFolder } from '../ownTemporaryFolder.ts';

export const llmCacheDir = () => ownTemporaryFolder('zorvanta-llm-cache');

/** Never by itself: users would get old answers about pages that have changed since. */
export const isLlmCacheEnabled = (): boolean =>
  process.env.LLM_CACHE === '1' && process.env.NODE_ENV !== 'production';

/** Repeats an earlier answer to the same request; only a new request has to wait for the model. */
export async function withLlmCache(request: GeminiRequest, work: () => Promise<unknown>): Promise<unknown> {
  if (!isLlmCacheEnabled()) return work();
  const key = llmCacheKey(request);
  const label = key.slice(0, 8);
  const kept = await readAnswer(llmCacheDir(), key);
  if (kept !== undefined) {
    console.log(`[LLM Cache] HIT ${label}`);
    return kept;
  }
  const answer = await work();
  await writeAnswer(llmCacheDir(), key, answer).then(
    () => console.log(`[LLM Cache] MISS ${label}`),
    () => {},
  );
  return answer;
}

function llmCacheKey({ model, contents = [] }: GeminiRequest): string {
  const messages = stripBinaryFromMessages(contents);
  return hashPrompt({ modelId: model, messageCount: messages.length, messages }, normalizeLlmPayload);
}

/** Pictures inside the results of tools. */
function normalizeLlmPayload(text: string): string {
  return text
    .replace(/"data":"[a-z\d+/=]{100,}"/gi, '"data":"<img>"')
    .replace(/"url":"data:image\/[^"]*"/g, '"url":"<img>"');
}
