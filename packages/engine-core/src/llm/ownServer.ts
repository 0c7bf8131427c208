// Model servers of the user's own imitate OpenAI's, but fail in ways of their own.
import { isRecord } from '@zorvanta/shared-types';
import { APICallError } from 'ai';
import { messageOf } from '../errors/errorText.ts';
import { isContextLimitErrorMessage, LONGER_CONTEXT } from '../errors/modelErrors.ts';
import { UNWANTED_ANSWER } from './fitRequest.ts';
import { learned, type OwnModel } from './learned.ts';
import type { ModelCallAnswer, ModelCallOptions } from './modelClient.ts';

export interface OwnServer {
  /** As the user has entered it, for OpenAI's protocol. */
  baseURL: string;
  modelName: string;
  fetch: typeof globalThis.fetch;
}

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

// ---- How much of a request they read

/** A request of an agent and its answer, before it has seen a page. */
const ENOUGH_TOKENS = 24_000;
/** Some servers count only what they had not read before, and small questions fit into any context. */
const FEWEST_TOKENS = 1000;
/** Requests have fewer when they are read whole, or their server is asked whether they are. */
const CHARS_A_TOKEN = 4.2;
const TOLERANCE = 1.1;
/** Nobody counts as exactly as the server itself, and its answer needs room as well. */
const FILLED = 0.9;

type Ask = (options: ModelCallOptions) => Promise<ModelCallAnswer>;

/**
 * For servers that may drop the beginning of a request without a word. The model then knows neither its task nor what it
 * has seen, and its verdicts are worth nothing.
 */
export async function askWhole(
  options: ModelCallOptions,
  server: OwnServer,
  ask: Ask,
): Promise<ModelCallAnswer> {
  const model = ownModel(server);
  const length = lengthOf(options);
  const estimate = Math.round(length / (model.charsAToken ?? CHARS_A_TOKEN));
  if (estimate > (model.context ?? Number.POSITIVE_INFINITY) * FILLED) throw exceeds(model.context);
  const answer = await ask(options).catch(error => {
    if (!isContextLimitErrorMessage(messageOf(error))) throw error;
    const isShort = estimate + (options.maxOutputTokens ?? 0) < ENOUGH_TOKENS;
    throw isShort ? tooSmall('refuses', estimate) : new Error(`${messageOf(error)} ${LONGER_CONTEXT}`);
  });
  if (estimate < FEWEST_TOKENS) return answer;
  const context = model.context ?? (await toldContext(server)) ?? Number.POSITIVE_INFINITY;
  if (context < ENOUGH_TOKENS) throw tooSmall('reads only', context);
  model.context = context;
  const read = answer.usage?.inputTokens?.total ?? 0;
  if (read < FEWEST_TOKENS) return answer;
  const usual = model.charsAToken === undefined ? CHARS_A_TOKEN : model.charsAToken * TOLERANCE;
  if (length / read > usual) {
    if (await standsStill(read, options, ask)) {
      if (read < ENOUGH_TOKENS) throw tooSmall('reads only', read);
      model.context = read;
      throw exceeds(read);
    }
    model.charsAToken = length / read;
  }
  model.charsAToken ??= length / read;
  return answer;
}

export function ownModel({ baseURL, modelName }: OwnServer): OwnModel {
  const name = `${baseURL} ${modelName}`;
  const model = learned.ownModels.get(name) ?? {};
  learned.ownModels.set(name, model);
  return model;
}

/** Agents know these words, and go on with a shorter conversation. */
const exceeds = (context: number | undefined): Error =>
  new Error(`The request exceeds the context window of ${context} tokens. ${LONGER_CONTEXT}`);

const tooSmall = (what: 'refuses' | 'reads only', tokens: number): Error =>
  new Error(
    `Your server ${what} ${tokens.toLocaleString('en')} tokens at once, and agents need 32,768. ${LONGER_CONTEXT}`,
  );

/** Pictures do not count, and neither does what belongs to the form of the request. */
const lengthOf = ({ prompt, tools = [] }: ModelCallOptions): number =>
  JSON.stringify([prompt, tools], (name, value) =>
    name === 'providerOptions' || value?.type === 'file' ? undefined : value,
  ).length;

const ADDITION = 'Never mind this line.\n'.repeat(200);
const ADDED_TOKENS = 800;

/** Whether the server counts no more tokens when it gets more. */
async function standsStill(read: number, options: ModelCallOptions, ask: Ask): Promise<boolean> {
  const addition = { role: 'user' as const, content: [{ type: 'text' as const, text: ADDITION }] };
  const { usage } = await ask({
    ...options,
    prompt: [...options.prompt, addition],
    maxOutputTokens: UNWANTED_ANSWER,
  });
  const readNow = usage?.inputTokens?.total ?? 0;
  // Little more than the addition: it remembers the rest and does not count it.
  return readNow > 2 * ADDED_TOKENS && readNow < read + ADDED_TOKENS / 2;
}

/** Where servers at home tell what they have loaded, and what the length of its context is called there. */
const TOLD_AT = {
  '/api/ps': 'context_length',
  '/props': 'n_ctx',
  '/api/v0/models': 'loaded_context_length',
};

async function toldContext({ baseURL, modelName, fetch }: OwnServer): Promise<number | undefined> {
  if (!baseURL.startsWith('http:')) return undefined;
  const root = baseURL.replace(/\/v1\/?$/, '');
  const told = Object.entries(TOLD_AT).map(async ([path, name]) => {
    try {
      const response = await fetch(root + path, { signal: AbortSignal.timeout(2000) });
      return numberIn(await response.json(), name, modelName);
    } catch {
      return undefined;
    }
  });
  return (await Promise.all(told)).find(context => context !== undefined);
}

/** Of this model, where several are listed. */
function numberIn(value: unknown, name: string, modelName: string): number | undefined {
  if (Array.isArray(value)) {
    const own = value.find(entry =>
      [entry?.id, entry?.name].some(id => `${id}:`.startsWith(`${modelName}:`)),
    );
    return numberIn(own, name, modelName);
  }
  if (!isRecord(value)) return undefined;
  const number = value[name];
  if (typeof number === 'number') return number;
  return Object.values(value)
    .map(member => numberIn(member, name, modelName))
    .find(found => found !== undefined);
}
