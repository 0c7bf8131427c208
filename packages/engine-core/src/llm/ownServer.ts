// Model servers of the user's own imitate OpenAI's, but fail in ways of their own.
import { APICallError } from 'ai';
import type { ModelCallAnswer, ModelCallOptions } from './modelClient.ts';

/** Some write the reason in a form that the client does not know, and it tells the bare status instead. */
export function explainTerseFailure(error: unknown): unknown {
  if (!APICallError.isInstance(error) || error.data !== undefined) return error;
  try {
    const { error: reason, message, detail } = JSON.parse(error.responseBody ?? '');
    const words = [reason?.message, reason, message, detail].find(text => typeof text === 'string');
    if (words) error.message = words;
  } catch {
    // The status has to do.
  }
  return error;
}

/** No language has tokens that are longer on average. */
const MAX_CHARS_A_TOKEN = 6;
/** Some servers count only what they had not read before, and small questions fit into any context. */
const FEWEST_TOKENS = 1000;
const ENOUGH_TOKENS = 24_000;

/**
 * A server whose context is short may drop the beginning of a request without a word. The model then knows neither its
 * task nor what it has seen, and its verdicts are worth nothing.
 */
export function refuseHalfRead(
  { prompt, tools = [] }: ModelCallOptions,
  answer: ModelCallAnswer,
): ModelCallAnswer {
  const read = answer.usage?.inputTokens?.total ?? 0;
  if (read < FEWEST_TOKENS || lengthOf([prompt, tools]) <= read * MAX_CHARS_A_TOKEN) return answer;
  // Where there is room for an agent, a shorter conversation helps.
  if (read > ENOUGH_TOKENS) throw new Error(`The request exceeds the context window of ${read} tokens`);
  throw new Error(
    `Your server reads only ${read.toLocaleString('en')} tokens of each request, and agents need 32,000. Give the model a longer context there and try again. With Ollama that is the setting OLLAMA_CONTEXT_LENGTH.`,
  );
}

/** Pictures and what belongs to the form of the request do not count. */
function lengthOf(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 0;
  if ('type' in value && value.type === 'file') return 0;
  return Object.values(value).reduce((sum: number, member) => sum + lengthOf(member), 0);
}
