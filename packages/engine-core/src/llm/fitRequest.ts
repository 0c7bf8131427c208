// The same request suits no two models: newer ones refuse settings that older ones need, and each provider has its own
// words for how long to think.
import type { ModelProvider } from '@zorvanta/shared-types';
import { APICallError } from 'ai';
import { timeForAside } from './asides.ts';
import { learned } from './learned.ts';
import type { ModelCallOptions, ProviderData } from './modelClient.ts';

export interface CalledModel {
  provider: ModelProvider;
  modelName: string;
  /** On a server of the user's own, whatever the model is called. */
  isOwnServer: boolean;
}

/** Models of this generation and before choose better words with little chance in them. Later ones go in circles. */
const SAMPLED: Record<ModelProvider, RegExp> = {
  google: /^gemini-[12]\b/,
  anthropic: /^claude-(?:3|[a-z]+-4(?:-[0-6])?(?:-\d{8})?$)/,
  openai: /^gpt-[34]/,
};

/** Some models think with 400 tokens about a single word. */
const FEWEST_TOKENS = 2000;

export function fitRequest(options: ModelCallOptions, called: CalledModel): ModelCallOptions {
  const {
    temperature,
    topP: _,
    topK: __,
    maxOutputTokens,
    toolChoice,
    providerOptions,
    prompt,
    ...rest
  } = options;
  const { provider, modelName, isOwnServer } = called;
  const isPlain = learned.plain.has(nameOf(called));
  const isSampled = !isPlain && (isOwnServer || SAMPLED[provider].test(modelName));
  const isAside = timeForAside(options) !== undefined;
  const thinking = isAside && !isPlain ? littleThinking(called) : {};
  return {
    ...rest,
    ...(isSampled && { temperature }),
    ...(toolChoice && { toolChoice: isPlain && toolChoice.type !== 'none' ? { type: 'auto' } : toolChoice }),
    ...(maxOutputTokens && { maxOutputTokens: Math.max(maxOutputTokens, FEWEST_TOKENS) }),
    prompt: prompt.map(message => withOwnThoughts(message, provider)),
    providerOptions: {
      ...providerOptions,
      [provider]: { ...providerOptions?.[provider], ...thinking },
    },
  };
}

const nameOf = ({ provider, modelName }: CalledModel): string => `${provider}:${modelName}`;

/** True when the model was refused a setting that it can do without from now on. */
export function learnPlainness(error: unknown, called: CalledModel): boolean {
  if (!APICallError.isInstance(error) || ![400, 422].includes(error.statusCode ?? 0)) return false;
  if (learned.plain.has(nameOf(called)) || !WISHES.test(error.message)) return false;
  learned.plain.add(nameOf(called));
  return true;
}

const WISHES = /temperature|tool_?choice|thinking|reasoning_?\.?effort|function calling config/i;

/** For small questions. A model that thinks for long is late, or has no words left for its answer. */
function littleThinking({ provider, modelName, isOwnServer }: CalledModel): ProviderData[string] {
  if (provider === 'google') {
    if (/^gemini-2\.5-pro/.test(modelName)) return { thinkingConfig: { thinkingBudget: 128 } };
    if (/^gemini-2/.test(modelName)) return { thinkingConfig: { thinkingBudget: 0 } };
    return /^gemini-/.test(modelName) ? { thinkingConfig: { thinkingLevel: 'low' } } : {};
  }
  if (provider === 'openai' && !isOwnServer && /^(?:gpt-[5-9]|o\d)/.test(modelName)) {
    return { reasoningEffort: 'low' };
  }
  // These think only when they are asked to, or know by themselves when there is little to think about.
  return {};
}

/** Each provider wants its own models' thoughts back, and can do nothing with those of another. */
function withOwnThoughts(
  message: ModelCallOptions['prompt'][number],
  provider: ModelProvider,
): ModelCallOptions['prompt'][number] {
  if (message.role !== 'assistant') return message;
  const isOwn = (part: (typeof message.content)[number]) =>
    part.type !== 'reasoning' || part.providerOptions?.[provider] !== undefined;
  return message.content.every(isOwn) ? message : { ...message, content: message.content.filter(isOwn) };
}

export const withoutThoughts = (options: ModelCallOptions): ModelCallOptions => ({
  ...options,
  prompt: options.prompt.map(message =>
    message.role === 'assistant'
      ? {
          ...message,
          content: message.content
            .filter(({ type }) => type !== 'reasoning')
            .map(part => ({ ...part, providerOptions: undefined })),
        }
      : message,
  ),
});
