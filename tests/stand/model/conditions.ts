import type { Answer } from './answers.ts';
import { bindsThoughts } from './anthropicFormat.ts';
import type { SentRequest } from './conversation.ts';
import { HOME_SERVERS, type Manners } from './homeFormat.ts';
import { asRecord } from './json.ts';
import { type Refusal, refusal, type WireFormat } from './wireFormat.ts';

/** How the services fare while a scenario plays, however good its model is. */
export interface Conditions {
  /** The only models that there are; absent: all but those that were shut down long ago. */
  offers?: readonly string[];
  /** Output tokens that the model needs for its thoughts before it writes a word. */
  thinking?: number;
  /** How the model words its short answers: the one call that is wanted comes as text, and a label in a sentence. */
  speech?: 'prose' | 'fence';
  /** How much the services take within a time. */
  limit?: { tokens: number; seconds: number };
  /** What a model of one's own can read at once. */
  contextTokens?: number;
  /** Its server does not tell, as older ones. */
  isSilent?: boolean;
}

/** And names that nobody ever gave to a model. */
const SHUT_DOWN = /^(?:gemini-(?:1|2\.0|2\.5-flash-lite)|claude-[123]|gpt-3)|[A-Z]/;
export const CONTEXT_TOKENS = 32_000;

/** Why a service does not take a sound request for this model. */
export function refuseModel(
  { provider, home }: WireFormat,
  request: SentRequest,
  { offers, contextTokens = CONTEXT_TOKENS }: Conditions,
  demand: { path: string; body: unknown; tokens: number },
): Refusal | undefined {
  const { model } = request;
  if (home) return refuseAtHome(HOME_SERVERS[home], request, demand.tokens, contextTokens);
  if (offers ? !offers.includes(model) : SHUT_DOWN.test(model)) return goneModel[provider](model);
  return refuseSettings[provider]?.(request, demand);
}

export function wordAnswer(answer: Answer, { tools }: SentRequest, { speech }: Conditions): Answer {
  if (!speech || answer.kind !== 'reply') return answer;
  const [call] = answer.calls;
  if (call && tools.length === 1) {
    const json = JSON.stringify(call.args);
    const text =
      speech === 'fence' ? `\`\`\`json\n${json}\n\`\`\`` : `I think that it is so: ${json}. Ask me more!`;
    return { ...answer, text, calls: [] };
  }
  const isLabel = tools.length === 0 && /^[A-Z]+(?:_[A-Z]+)*$/.test(answer.text);
  return isLabel
    ? { ...answer, text: speech === 'fence' ? `**${answer.text}**` : `${answer.text}.` }
    : answer;
}

/** What is longer was refused, or loses its beginning where the server cuts without a word. */
export const readableTokens = (
  { home }: WireFormat,
  { contextTokens = CONTEXT_TOKENS }: Conditions,
): number => (home ? contextTokens : Number.POSITIVE_INFINITY);

const goneModel: Record<WireFormat['provider'], (model: string) => Refusal> = {
  google: model =>
    refusal(
      404,
      `models/${model} is not found for API version v1beta, or is not supported for generateContent. Call ListModels to see the list of available models and their supported methods.`,
    ),
  anthropic: model => refusal(404, `model: ${model}`),
  openai: model =>
    refusal(404, `The model \`${model}\` does not exist or you do not have access to it.`, {
      code: 'model_not_found',
    }),
};

/** 5.6 as 506; nothing for models of another line. */
function versionOf(model: string): number {
  const [, major = 0, minor = 0] = /^gpt-(\d+)(?:\.(\d+))?/.exec(model) ?? [];
  return Number(major) * 100 + Number(minor);
}

function refuseOpenaiModel(
  { model, tools }: SentRequest,
  { path, body }: { path: string; body: unknown },
): Refusal | undefined {
  const version = versionOf(model);
  const { temperature, top_p, reasoning_effort: effort } = asRecord(body);
  const isChat = path === '/chat/completions';
  if (isChat && tools.length > 0 && version >= 506 && (version >= 600 || effort !== 'none')) {
    return refusal(
      400,
      `Function tools with reasoning_effort are not supported for ${model} in /v1/chat/completions. Please use /v1/responses instead.`,
      { param: 'reasoning_effort' },
    );
  }
  if (version >= 500 && effort !== 'none' && (temperature ?? top_p) !== undefined) {
    return refusal(400, "Unsupported parameter: 'temperature' is not supported with this model.", {
      param: 'temperature',
    });
  }
  if (version > 0 && version < 500 && effort !== undefined) {
    return refusal(400, 'Unrecognized request argument supplied: reasoning_effort');
  }
  return undefined;
}

/** The newest ones think whenever they like, and so call a tool only when they like. */
function refuseAnthropicModel(
  { model, toolChoice }: SentRequest,
  { body }: { body: unknown },
): Refusal | undefined {
  const { temperature, top_p, top_k, thinking } = asRecord(body);
  if ('block_binding' in asRecord(thinking) && !bindsThoughts(model)) {
    return refusal(400, 'thinking.block_binding: Extra inputs are not permitted');
  }
  const isNew = !/^claude-(?:3|[a-z]+-4(?:-[0-6])?(?:-\d{8})?$)/.test(model);
  if (isNew && (temperature ?? top_p ?? top_k) !== undefined) {
    return refusal(400, '`temperature` is deprecated for this model.');
  }
  if (/-5-5\b/.test(model) && !['auto', 'none'].includes(toolChoice as string)) {
    return refusal(400, 'Thinking may not be enabled when tool_choice forces tool use.');
  }
  return undefined;
}

const refuseSettings: Partial<Record<WireFormat['provider'], typeof refuseOpenaiModel>> = {
  openai: refuseOpenaiModel,
  anthropic: refuseAnthropicModel,
};

function refuseAtHome(
  { refusesPictures, refusesLength, refusesNamedTool, keepsRoom, wantsThoughts }: Manners,
  { messages, toolChoice, maxOutputTokens = 0 }: SentRequest,
  tokens: number,
  limit: number,
): Refusal | undefined {
  if (messages.some(({ parts }) => parts.some(({ kind }) => kind === 'image'))) return refusesPictures;
  if (typeof toolChoice === 'object' && refusesNamedTool) return refusesNamedTool;
  const hasForgotten = messages.some(
    ({ parts }) =>
      parts.some(({ kind }) => kind === 'toolCall') && !parts.some(({ kind }) => kind === 'reasoning'),
  );
  if (wantsThoughts && hasForgotten) return wantsThoughts;
  const needed = keepsRoom ? tokens + maxOutputTokens : tokens;
  return needed > limit ? refusesLength?.(needed, limit) : undefined;
}

/** Requests that were sent before the client could hear of the limit. */
const ON_THEIR_WAY_MS = 100;

/** Takes requests until their tokens are used up, and again when the time is over. */
export class RateLimit {
  #taken: { at: number; tokens: number }[] = [];
  #closedAt = 0;
  #closedUntil = 0;
  readonly #limit: Conditions['limit'];

  constructor(limit: Conditions['limit']) {
    this.#limit = limit;
  }

  /** Nothing when the request may pass; `isEarly` when the client had been told to wait for longer. */
  take(tokens: number): { waitSeconds: number; isEarly: boolean } | undefined {
    if (!this.#limit) return undefined;
    const now = Date.now();
    const window = this.#limit.seconds * 1000;
    const isClosed = now < this.#closedUntil;
    this.#taken = this.#taken.filter(({ at }) => at > now - window);
    const sum = this.#taken.reduce((total, each) => total + each.tokens, 0);
    if (!isClosed && (sum === 0 || sum + tokens <= this.#limit.tokens)) {
      this.#taken.push({ at: now, tokens });
      return undefined;
    }
    const isEarly = isClosed && now > this.#closedAt + ON_THEIR_WAY_MS;
    if (!isClosed) {
      this.#closedAt = now;
      this.#closedUntil = Math.max(...this.#taken.map(({ at }) => at)) + window;
    }
    return { waitSeconds: Math.ceil((this.#closedUntil - now) / 1000), isEarly };
  }
}
