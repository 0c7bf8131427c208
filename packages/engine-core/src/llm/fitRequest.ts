// The same request suits no two models: newer ones refuse settings that older ones need, and each provider has its own
// words for how long to think.
import type { ModelProvider } from '@zorvanta/shared-types';
import { APICallError } from 'ai';
import { timeForAside } from './asides.ts';
import { learned } from './learned.ts';
import type { ModelCallAnswer, ModelCallOptions, ProviderData } from './modelClient.ts';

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

/** As their provider's client lists them. They always think, each time as long as they please. */
const THOUGHTFUL = /^claude-(?:(?:sonnet|opus)-5-5|fable-5)/;
const BOUND = /^claude-(?:(?:sonnet|opus)-5-5|fable-5-[12])/;

/** How many times the usual length. At home, the room for an answer is taken from what the model can read. */
const ROOM_TO_THINK = 4;
const ROOM_AT_HOME = 2;
/** Some models think with 400 tokens about a single word. */
const FEWEST_TOKENS = 2000;
/** As many tokens as no service finds too few, where only the request matters. */
export const UNWANTED_ANSWER = 16;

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
  const isBound = learned.bound.has(nameOf(called)) || (provider === 'anthropic' && BOUND.test(modelName));
  const room = learned.thoughtful.has(nameOf(called)) ? (isOwnServer ? ROOM_AT_HOME : ROOM_TO_THINK) : 1;
  return {
    ...rest,
    ...(isSampled && { temperature }),
    ...(toolChoice && { toolChoice: isPlain && toolChoice.type !== 'none' ? { type: 'auto' } : toolChoice }),
    ...(maxOutputTokens && {
      maxOutputTokens:
        maxOutputTokens === UNWANTED_ANSWER
          ? UNWANTED_ANSWER
          : Math.max(maxOutputTokens, FEWEST_TOKENS) * room,
    }),
    prompt: prompt.map(message => withOwnThoughts(message, provider)),
    providerOptions: {
      ...providerOptions,
      [provider]: { ...providerOptions?.[provider], ...thinking, ...(isBound && FORGIVING) },
    },
  };
}

/** Old pages leave the conversation, and what the model thought of them may go with them. */
const FORGIVING = { thinking: { blockBinding: { prefixMismatchBehavior: 'drop_block' } } };

export const nameOf = ({ provider, modelName }: Pick<CalledModel, 'provider' | 'modelName'>): string =>
  `${provider}:${modelName}`;

/** What a refusal tells of its model. The first one whose words fit holds. */
const LESSONS = [
  { words: /reasoning_content/, models: learned.rereading },
  { words: /bound to a different/i, models: learned.bound },
  {
    words: /^(?!.*signature).*(?:temperature|tool_?choice|thinking|effort|function calling config)/is,
    models: learned.plain,
  },
];

/** True when the model will be asked in another way from now on. */
export function learnFromRefusal(error: unknown, called: CalledModel): boolean {
  if (!APICallError.isInstance(error) || ![400, 422].includes(error.statusCode ?? 0)) return false;
  const models = LESSONS.find(({ words }) => words.test(error.message))?.models;
  if (!models || models.has(nameOf(called))) return false;
  models.add(nameOf(called));
  return true;
}

/** Thoughts count as a part of the answer. Whoever had no words left after them gets more from then on. */
export function learnRoom({ content, usage, finishReason }: ModelCallAnswer, called: CalledModel): void {
  const hasThought =
    (usage?.outputTokens?.reasoning ?? 0) > 0 || (content ?? []).every(({ type }) => type === 'reasoning');
  if (finishReason?.unified === 'length' && hasThought) learned.thoughtful.add(nameOf(called));
}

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
  // The others think only when they are asked to.
  return provider === 'anthropic' && THOUGHTFUL.test(modelName) ? { effort: 'low' } : {};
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
